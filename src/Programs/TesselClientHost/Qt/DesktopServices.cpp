#include "Programs/TesselClientHost/Qt/DesktopServices.h"

#include <QApplication>
#include <QClipboard>
#include <QDir>
#include <QFile>
#include <QFileDialog>

#include <string>
#include <utility>

namespace ClientHost {

std::string DesktopServices::chooseFile(const FileQuestion& question) {
    QMetaObject::invokeMethod(
        this, [=, this] { showDialog(question); }, Qt::QueuedConnection);
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_choice || m_hasEnded; });
    return std::exchange(m_choice, std::nullopt).value_or("");
}

void DesktopServices::showDialog(const FileQuestion& question) {
    const auto& [open, filter, title, proposedName] = question;
    const QString suffix = filter == Filters::Zip ? "zip" : filter == Filters::Csv ? "csv" : "wav";
    auto* const dialog = new QFileDialog(&m_window, QString::fromStdString(title), QDir::homePath(),
                                         suffix.toUpper() + " (*." + suffix + ")");
    dialog->setAcceptMode(open ? QFileDialog::AcceptOpen : QFileDialog::AcceptSave);
    dialog->setFileMode(open ? QFileDialog::ExistingFile : QFileDialog::AnyFile);
    if (!open) dialog->setDefaultSuffix(suffix);
    if (!proposedName.empty()) dialog->selectFile(QString::fromStdString(proposedName));
    dialog->resize(dialog->sizeHint().boundedTo(m_window.size())); // which fits the screen
    connect(dialog, &QDialog::finished, this, [this, dialog](int result) {
        const QString file = result == QDialog::Accepted ? dialog->selectedFiles().value(0) : QString();
        dialog->deleteLater();
        const std::lock_guard lock(m_mutex);
        m_choice = QFile::encodeName(file).toStdString();
        m_changed.notify_all();
    });
    dialog->open();
}

void DesktopServices::cancelDialogs() {
    const std::lock_guard lock(m_mutex);
    m_hasEnded = true;
    m_changed.notify_all();
}

void DesktopServices::setClipboardText(const std::string& text) {
    QMetaObject::invokeMethod(this,
                              [text] { QApplication::clipboard()->setText(QString::fromStdString(text)); });
}

} // namespace ClientHost
