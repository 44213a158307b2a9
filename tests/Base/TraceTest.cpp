#include "Base/Trace.h"

#include "tests/Support/LogCapture.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

// Compilers spell an anonymous namespace differently in the names of functions.
namespace Traced {

void inner(bool fail) {
    FUNCLOG;
    if (fail) throw std::runtime_error("inner");
}

void outer(bool fail) {
    FUNCLOG;
    try {
        inner(fail);
    } catch (const std::runtime_error&) {
    }
}

} // namespace Traced

namespace {

std::vector<std::string> trace(bool fail) {
    const LogCapture log(LogLevelDebug);
    Traced::outer(fail);
    std::vector<std::string> texts;
    for (const LogCapture::Line& line : log.lines()) {
        EXPECT_EQ(line.component, "<>");
        EXPECT_EQ(line.level, LogLevelDebug);
        texts.push_back(line.message + "|" + line.origin);
    }
    return texts;
}

} // namespace

TEST(Trace, ShowsTheWayInAndOut) {
    const std::string in = "void Traced::inner(bool)", out = "void Traced::outer(bool)";
    EXPECT_EQ(trace(false), (std::vector{"entry|" + out, "entry|" + in, "exit |" + in, "exit |" + out}));
    EXPECT_EQ(trace(true),
              (std::vector{"entry|" + out, "entry|" + in, "exit on exception|" + in, "exit |" + out}));
}

TEST(Trace, BuildsATextOnlyForALevelThatIsWritten) {
    int built = 0;
    const auto text = [&] { return std::to_string(++built); };
    const LogCapture log(LogLevelInfo);
    LOG_DEBUG(text());
    LOG_INFO(text());
    LOG_ERROR("100%s");
    LOG_WARN("%d devices, %s", 2, "ready");
    EXPECT_EQ(log.messages(), (std::vector<std::string>{"1", "100%s", "2 devices, ready"}));
}
