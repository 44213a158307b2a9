#pragma once

#include <string>

namespace ClientHost {

/// The kind of file that a dialog asks for.
enum class Filters { Zip = 0, Csv = 1, Wav = 2 };

/// The desktop's file dialogs and its clipboard. Call them from any thread but the main one.
class IDesktopServices {
public:
    /// Asks for an existing file (`open`) or for one to write, and waits for the user. Returns the plain
    /// path, which is empty when the user cancels or the program ends meanwhile.
    virtual std::string chooseFile(bool open, Filters filter) = 0;
    /// `text` is UTF-8.
    virtual void setClipboardText(const std::string& text) = 0;

protected:
    ~IDesktopServices() = default;
};

} // namespace ClientHost
