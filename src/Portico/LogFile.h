#pragma once

#include "Portico/LogWriter.h"

#include <log4cxx/fileappender.h>
#include <log4cxx/hierarchy.h>
#include <string>

/// One log, written through log4cxx and independent of all other logs of the process. Use it from one thread
/// at a time. When its file cannot be opened, nothing is written.
class LogFile {
public:
    struct Settings {
        std::string directory; // without one nothing is written, unless the configuration adds a file
        std::string name;      // the file is "<name>.log"
        std::string layout;    // in log4cxx's pattern language
        std::string configurationFile{};
        bool append = true; // otherwise an existing file becomes an older part
        bool followsLinks = true;
    };

    explicit LogFile(Settings settings);
    ~LogFile();
    LogFile(const LogFile&) = delete;
    LogFile& operator=(const LogFile&) = delete;

    /// Writes one line. A file that has grown too large is first renamed to "<name>.log.1", and a new one is
    /// begun.
    void write(LogLevel level, const std::string& line);

private:
    void configure();
    void openFile();
    void setFileAside() const;

    const Settings m_settings;
    const log4cxx::HierarchyPtr m_hierarchy = log4cxx::Hierarchy::create();
    log4cxx::FileAppenderPtr m_appender;
    size_t m_size = 0; // of the file
};
