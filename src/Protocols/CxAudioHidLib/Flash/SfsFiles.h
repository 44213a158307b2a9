#pragma once

#include "Protocols/CxAudioHidLib/Flash/SpiFlash.h"

namespace CxAudio {

class SfsFiles final : public FacetsOfChip<ICxAudioHidDevSfs> {
public:
    SfsFiles(ICxAudioHidDev& chip, SpiFlash& flash) : FacetsOfChip(chip), m_flash(flash) {}

    Status SfsFileCreate(uint32_t area, uint32_t id, uint32_t blocks, uint32_t* handle) override;
    Status SfsFileOpen(uint32_t area, uint32_t id, uint32_t* handle) override;
    Status SfsFileWrite(uint32_t handle, const void* bytes, uint32_t count, uint32_t* written) override;
    Status SfsFileRead(uint32_t handle, void* buffer, uint32_t count, uint32_t* read) override;
    Status SfsFileClose(uint32_t handle) override;
    Status SfsFileSeek(uint32_t, uint32_t) override { return Status::NotImplemented; }
    Status SfsFileDelete(uint32_t, uint32_t) override { return Status::NotImplemented; }
    Status SfsInfo(uint32_t) override { return Status::NotImplemented; }

private:
    SpiFlash& m_flash;
};

} // namespace CxAudio
