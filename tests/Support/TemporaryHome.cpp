#include "tests/Support/TemporaryHome.h"

#include "tests/Support/Namespaces.h"

#include <cstdlib>
#include <stdexcept>
#include <sys/stat.h>

TemporaryHome::TemporaryHome(Tmp tmp) {
    if (tmp == Tmp::Own && enterOwnNamespace(CLONE_NEWNS)) mountOwnTmp();
    char folder[] = "/tmp/home-XXXXXX";
    if (!mkdtemp(folder)) throw std::runtime_error("no temporary folder");
    m_path = folder;
    std::filesystem::create_directory(m_path / "tmp");
    setenv("HOME", folder, true);
    setenv("TMPDIR", (m_path / "tmp").c_str(), true);
    mkdir((m_path / "run").c_str(), S_IRWXU);
    setenv("XDG_RUNTIME_DIR", (m_path / "run").c_str(), true);
    unsetenv("XDG_CONFIG_HOME");
}

TemporaryHome::~TemporaryHome() {
    std::error_code ignored;
    std::filesystem::remove_all(m_path, ignored);
}
