#pragma once

#include "tools/common/Console.h"

#include <string>
#include <vector>

/// A softphone that a person drives by typing commands. The operations run on the main thread. Those with a
/// result return false when there is no call to which they apply.
class PlayedSoftphone {
public:
    virtual ~PlayedSoftphone() = default;

    virtual void ring(const std::string& name, const std::string& number) = 0;
    virtual void dial(const std::string& number) = 0;
    virtual bool answer() = 0;
    virtual bool hold() = 0;
    virtual bool resume() = 0;
    virtual void mute(bool muted) = 0;
    virtual bool end() = 0;

    /// Obeys `ring NAME NUMBER`, `dial NUMBER`, `answer`, `hold`, `resume`, `mute`, `unmute`, `end` and
    /// `more`, until `quit` or the end of the input.
    void play(const std::vector<Console::Command>& more = {});
};

/// The product knows a softphone by the name on its command line. Unless this program has that name already,
/// it is started anew under it, in the same process. Call it first in `main`.
void runUnderName(const char* name, char** arguments);
