#pragma once

#include "Programs/TesselClientHost/Engine/IDesktopServices.h"

#include <QObject>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>

class QWidget;

namespace ClientHost {

/// Qt's file dialogs and clipboard. It lives on the main thread and shows one dialog at a time.
class DesktopServices final : public QObject, public IDesktopServices {
public:
    /// The dialogs belong to `window`, which outlives this object.
    explicit DesktopServices(QWidget& window) : m_window(window) {}

    std::string chooseFile(const FileQuestion& question) override;
    void setClipboardText(const std::string& text) override;

    /// The event loop has ended: an open dialog and all later ones count as cancelled.
    void cancelDialogs();

private:
    void showDialog(const FileQuestion& question);

    QWidget& m_window;
    std::mutex m_mutex; ///< guards what follows
    std::condition_variable m_changed;
    std::optional<std::string> m_choice;
    bool m_hasEnded = false;
};

} // namespace ClientHost
