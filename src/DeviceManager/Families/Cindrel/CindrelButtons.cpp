#include "DeviceManager/Families/Cindrel/CindrelButtons.h"

#include <algorithm>
#include <iterator>

HeadsetButton cindrelButton(uint16_t usage) {
    static constexpr struct Row {
        uint16_t usage;
        HeadsetButton button;
    } kButtons[] = {
        {0xB1, HEADSET_BUTTON_VOLUME_UP       },
        {0xB2, HEADSET_BUTTON_VOLUME_DOWN     },
        {0xB3, HEADSET_BUTTON_VOLUME_UP_HELD  },
        {0xB4, HEADSET_BUTTON_VOLUME_DOWN_HELD},
        {0xB6, HEADSET_BUTTON_MUTE_HELD       },
        {0xB9, HEADSET_BUTTON_PLAY            },
        {0xBA, HEADSET_BUTTON_PAUSE           },
        {0xBB, HEADSET_BUTTON_FAST_FORWARD    },
        {0xBC, HEADSET_BUTTON_REWIND          },
        {0xBD, HEADSET_BUTTON_NEXT            },
        {0xBE, HEADSET_BUTTON_PREVIOUS        },
        {0xBF, HEADSET_BUTTON_STOP            },
    };
    const Row* const row = std::ranges::find(kButtons, usage, &Row::usage);
    return row == std::end(kButtons) ? HEADSET_BUTTON_UNKNOWN : row->button;
}
