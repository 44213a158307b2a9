#include "Portico/BluetoothManager.h"

#include <filesystem>
#include <fstream>

namespace {

std::string firstWord(const std::filesystem::path& file) {
    std::string word;
    std::ifstream(file) >> word;
    return word;
}

} // namespace

CvxMacBluetoothManager::CvxMacBluetoothManager(std::string switches) : m_switches(std::move(switches)) {}

bool CvxMacBluetoothManager::isBTPowerOn() const {
    std::error_code error;
    for (const auto& radio : std::filesystem::directory_iterator(m_switches, error))
        if (firstWord(radio.path() / "type") == "bluetooth" && firstWord(radio.path() / "state") == "1")
            return true;
    return false;
}
