#include "tests/Support/FullDisk.h"

#include <fstream>
#include <stdexcept>
#include <string>
#include <sys/mount.h>

FullDisk::FullDisk(std::filesystem::path folder) : m_folder(std::move(folder)) {
    constexpr int kBytes = 4096; // the smallest size that there is
    if (mount("tmpfs", m_folder.c_str(), "tmpfs", 0, ("size=" + std::to_string(kBytes)).c_str()) != 0)
        throw std::runtime_error("there is no disk for " + m_folder.string());
    std::ofstream(m_folder / "filling") << std::string(kBytes, 'x');
}

FullDisk::~FullDisk() {
    umount2(m_folder.c_str(), MNT_DETACH);
}
