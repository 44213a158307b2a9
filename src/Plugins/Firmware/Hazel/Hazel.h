#pragma once

#include "Plugins/Firmware/Common/ByCable/TiHandler.h"

#include <span>
#include <string>
#include <vector>

class IDSPTuningCommand;

/// Stores one tuning file for the signal processor of a second-generation device. The file is eight header
/// words and the data words. In the device the header takes one token and each block the next one; the file
/// counts once the directory has its entry, which is written last.
class Hazel : public TiHandler {
public:
    /// The device manager is not owned.
    Hazel(const wchar_t* devicePath, const wchar_t* fileName, IDeviceManager* deviceManager,
          IDeviceManagerInternal*, const AdditionalFWParams*);

    /// The directory is then emptied before the file is written.
    bool setClearTuningFileDirectory() override;

private:
    enum PacketId : uint16_t {
        TIPacketID_Initialize = 1,
        TIPacketID_EraseNVStorage = 9,
        TIPacketID_GetTuningFileBaseToken = 10,
        TIPacketID_GetTuningFileEntryCount = 11,
        TIPacketID_GetTuningFileEntries = 12,
        TIPacketID_AddTuningFileEntry = 13,
        TIPacketID_ClearTuningFileDirectory = 15,
        TIPacketID_WriteTuningFileHeader = 17,
        TIPacketID_WriteTuningFileBlock = 19,
        TIPacketID_VerifyTuningFile = 27,
    };
    using Words = std::vector<uint16_t>;

    void update() override;
    bool process_tuning_file();
    bool extract_tuning_file_header();
    bool attach_device(const std::wstring& path);
    void detach_device() override;

    bool write_tuning_file();
    bool init_tuning_interface();
    bool clear_tuning_file_directory();
    bool get_tuning_file_base_token();
    bool write_tuning_file_header();
    bool write_tuning_file_blocks();
    bool verify_tuning_file_checksum();
    bool add_directory_entry();
    /// No update sends it.
    void erase_nv_storage() { send_command({TIPacketID_EraseNVStorage}); }

    /// Sends the words, of which the first is the id, and `data` behind them. Leaves the answer in
    /// `m_answer`, and fails when that has fewer than `answerWords`.
    bool send_command(const Words& request, size_t answerWords = 1, std::span<const uint8_t> data = {});

    IDSPTuningCommand* m_tuning = nullptr; ///< belongs to `m_device`
    bool m_clearsDirectory = false;
    Bytes m_file;
    Words m_header;
    uint16_t m_blockCount = 0;
    uint16_t m_baseToken = 0;
    Words m_answer;
};
