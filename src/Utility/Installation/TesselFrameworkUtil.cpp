#include "Utility/Installation/TesselFrameworkUtil.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Portico/BundleInfo.h"

#include <dlfcn.h>

#include <atomic>
#include <string_view>

namespace Corvex {
namespace {

namespace fs = std::filesystem;

struct FrameworkName {
    std::string_view ending;
    bool isSdk;
};

// clang-format off
constexpr FrameworkName kFrameworkNames[] = {
    {"Tesselkit.framework",        false},
    {"TesselkitSDK.framework",     true},
    {"TesselkitSDKLite.framework", true},
};
// clang-format on

std::atomic<const TesselFrameworkUtil*> installedProgram{nullptr};

fs::path thisLibrary() {
    Dl_info info{};
    const void* const code = reinterpret_cast<const void*>(&thisLibrary);
    if (dladdr(code, &info) == 0 || !info.dli_fname) return {};
    std::error_code error;
    return fs::canonical(info.dli_fname, error);
}

fs::path thisProgram() {
    std::error_code error;
    return fs::read_symlink("/proc/self/exe", error);
}

/// The nearest folder above `file` that `accepts` takes; empty when there is none.
template <typename Accepts>
fs::path folderAbove(const fs::path& file, Accepts accepts) {
    for (fs::path folder = file.parent_path(); folder.has_relative_path(); folder = folder.parent_path()) {
        if (accepts(folder.filename().string())) return folder;
    }
    return {};
}

} // namespace

const TesselFrameworkUtil& TesselFrameworkUtil::instance() {
    static const TesselFrameworkUtil locations(thisLibrary(), thisProgram());
    const TesselFrameworkUtil* const installed = installedProgram;
    return installed ? *installed : locations;
}

TesselFrameworkUtil::TesselFrameworkUtil(const fs::path& library, const fs::path& program) {
    m_frameworkPath = folderAbove(library, [this](const std::string& name) {
        for (const FrameworkName& framework : kFrameworkNames) {
            if (!name.ends_with(framework.ending)) continue;
            m_isSdk = framework.isSdk;
            return true;
        }
        return false;
    });
    m_contents = folderAbove(program, [](const std::string& name) { return name == "Contents"; });
    // A module that is built without the framework has a copy of this class, and takes the program's
    // framework.
    if (m_frameworkPath.empty() && !m_contents.empty()) {
        const fs::path framework = m_contents / "Frameworks" / kFrameworkNames[0].ending;
        if (fs::exists(framework)) m_frameworkPath = framework;
    }
    // A program outside a bundle has its resources beside it.
    if (m_contents.empty()) m_contents = program.parent_path();
    m_programName = bundleInfo(m_contents.parent_path(), "CFBundleName");
    if (m_programName.empty()) m_programName = program.filename().string();
}

std::wstring TesselFrameworkUtil::getTesselFrameworkPath() const {
    return wide(m_frameworkPath.string());
}

std::wstring TesselFrameworkUtil::getCurrentPath() const {
    return wide(currentPath().string());
}

void TesselFrameworkUtil::copyDefaultConfigIfMissing(const std::wstring& source,
                                                     const std::wstring& destination) {
    FUNCLOG;
    const fs::path target = utf8(destination);
    std::error_code error;
    if (fs::exists(target, error)) return;
    LOG_DEBUG("Default config is missing!");
    fs::copy_file(utf8(source), target, error);
}

InstalledProgram::InstalledProgram(const fs::path& bundle)
    : m_locations(bundle / "Contents/Frameworks/Tesselkit.framework/Tesselkit",
                  bundle / "Contents/MacOS" / bundle.filename()) {
    installedProgram = &m_locations;
}

InstalledProgram::~InstalledProgram() {
    installedProgram = nullptr;
}

} // namespace Corvex
