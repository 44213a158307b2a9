#include "Portico/LogFile.h"

#include <fcntl.h>
#include <filesystem>
#include <iostream>
#include <log4cxx/file.h>
#include <log4cxx/logger.h>
#include <log4cxx/patternlayout.h>
#include <log4cxx/propertyconfigurator.h>
#include <memory>
#include <system_error>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr size_t kLargestFile = 10 * 1024 * 1024;
constexpr int kOlderParts = 5;

/// log4cxx converts file names to the encoding of the locale, which loses letters where none is set. So it
/// gets a name that leads through a descriptor, which is open while this object lives.
class SafeName {
public:
    SafeName(const std::string& path, int flags)
        : m_descriptor(open(path.c_str(), flags | O_CLOEXEC, 0666)) {}
    ~SafeName() {
        if (isOpen()) close(m_descriptor);
    }
    SafeName(const SafeName&) = delete;
    SafeName& operator=(const SafeName&) = delete;
    bool isOpen() const { return m_descriptor >= 0; }
    std::string text() const { return "/proc/self/fd/" + std::to_string(m_descriptor); }

private:
    const int m_descriptor;
};

/// Adds up what goes into the file, with the time, the level and the thread of each line.
class CountingLayout : public log4cxx::PatternLayout {
public:
    CountingLayout(const std::string& pattern, size_t& size) : PatternLayout(pattern), m_size(size) {}

    void format(log4cxx::LogString& output, const log4cxx::spi::LoggingEventPtr& event,
                log4cxx::helpers::Pool& pool) const override {
        const size_t before = output.size();
        PatternLayout::format(output, event, pool);
        m_size += output.size() - before;
    }

private:
    size_t& m_size;
};

log4cxx::LevelPtr levelOf(LogLevel level) {
    switch (level) {
    case LogLevelFatal:
        return log4cxx::Level::getFatal();
    case LogLevelError:
        return log4cxx::Level::getError();
    case LogLevelWarn:
        return log4cxx::Level::getWarn();
    case LogLevelInfo:
        return log4cxx::Level::getInfo();
    case LogLevelDebug:
        return log4cxx::Level::getDebug();
    default:
        return log4cxx::Level::getTrace();
    }
}

} // namespace

LogFile::LogFile(Settings settings) : m_settings(std::move(settings)) {
    m_hierarchy->setConfigured(true); // else it looks for configuration files in the current folder
    try {
        configure();
        if (!m_settings.append) setFileAside();
        openFile();
    } catch (const std::exception& error) {
        std::cerr << "No log file: " << error.what() << std::endl;
    }
    // The writer has selected the lines already.
    m_hierarchy->getRootLogger()->setLevel(log4cxx::Level::getAll());
}

LogFile::~LogFile() {
    try {
        m_hierarchy->shutdown();
    } catch (const std::exception&) {
    }
}

void LogFile::configure() {
    if (!fs::is_regular_file(m_settings.configurationFile)) return;
    const SafeName name(m_settings.configurationFile, O_RDONLY);
    log4cxx::PropertyConfigurator().doConfigure(log4cxx::File(name.text()), m_hierarchy);
}

void LogFile::openFile() {
    const fs::path directory = m_settings.directory;
    if (directory.empty()) return;
    if (m_appender) {
        m_hierarchy->getRootLogger()->removeAppender(m_appender);
        m_appender->close();
    }
    fs::create_directories(directory);
    const fs::path path = directory / (m_settings.name + ".log");
    const SafeName name(path, O_WRONLY | O_CREAT | O_APPEND | (m_settings.followsLinks ? 0 : O_NOFOLLOW));
    if (!name.isOpen())
        throw std::system_error(errno, std::generic_category(), "cannot write " + path.string());
    m_appender = std::make_shared<log4cxx::FileAppender>();
    m_appender->setLayout(std::make_shared<CountingLayout>(m_settings.layout, m_size));
    m_appender->setEncoding("UTF-8");
    m_appender->setFile(name.text());
    log4cxx::helpers::Pool pool;
    m_appender->activateOptions(pool);
    m_hierarchy->getRootLogger()->addAppender(m_appender);

    std::error_code error;
    const auto size = fs::file_size(path, error);
    m_size = error ? 0 : size;
}

void LogFile::setFileAside() const {
    const std::string file = fs::path(m_settings.directory) / (m_settings.name + ".log");
    const auto part = [&](int number) { return number == 0 ? file : file + "." + std::to_string(number); };
    std::error_code missing;
    if (fs::file_size(file, missing) == 0 || missing) return;
    for (int number = kOlderParts; number > 0; --number)
        fs::rename(part(number - 1), part(number), missing);
}

void LogFile::write(LogLevel level, const std::string& line) {
    if (m_size > kLargestFile) {
        setFileAside();
        openFile(); // tried again with the next line when it fails
    }
    if (m_hierarchy->getRootLogger()->getAllAppenders().empty()) return;
    m_hierarchy->getRootLogger()->forcedLogLS(levelOf(level), line,
                                              log4cxx::spi::LocationInfo::getLocationUnavailable());
}
