#include "Portico/LogWriter.h"

// Constant-initialised, so that static initialisers of any module may log.
constinit std::atomic<int> Portico_activeLevel{LogLevelOff};

void Portico_write(LogLevel, const char*, const char*, const char*) {}
