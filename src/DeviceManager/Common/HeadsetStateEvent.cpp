#include "DeviceManager/Common/HeadsetStateEvent.h"

#include <iterator>

HeadsetStateEventArgs makeHeadsetStateEventArgs(HeadsetState state, const std::wstring& name,
                                                const std::string& text) {
    HeadsetStateEventArgs args{.state = state};
    text.copy(args.text, std::size(args.text) - 1);
    name.copy(args.name, std::size(args.name) - 1);
    return args;
}
