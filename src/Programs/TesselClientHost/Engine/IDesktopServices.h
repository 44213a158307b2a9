#pragma once

#include <string>

namespace ClientHost {

/// The kind of file that a dialog asks for.
enum class Filters { Zip = 0, Csv = 1, Wav = 2 };

/// What a file dialog asks for. The texts are UTF-8; an empty one leaves the choice to the desktop.
struct FileQuestion {
    bool open = true; ///< an existing file, and otherwise one to write
    Filters filter = Filters::Zip;
    std::string title = {};
    std::string proposedName = {};
};

/// The desktop's file dialogs and its clipboard. Call them from any thread but the main one.
class IDesktopServices {
public:
    /// Waits for the user. Returns the plain path, which is empty when the user cancels or the program ends
    /// meanwhile.
    virtual std::string chooseFile(const FileQuestion& question) = 0;
    /// `text` is UTF-8.
    virtual void setClipboardText(const std::string& text) = 0;

protected:
    ~IDesktopServices() = default;
};

} // namespace ClientHost
