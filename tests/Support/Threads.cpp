#include "tests/Support/Threads.h"

#include <fstream>
#include <string>

bool isAsleep(pid_t thread) {
    std::string status;
    std::getline(std::ifstream("/proc/self/task/" + std::to_string(thread) + "/stat"), status);
    return status.find(") S ") != std::string::npos;
}
