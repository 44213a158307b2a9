#pragma once

#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <mutex>
#include <string>

/// Test helper: what other threads have reported, in order, as one text: "state 1, state 2".
class Transcript {
public:
    void add(const std::string& entry) {
        const std::lock_guard lock(m_mutex);
        m_text += entry + kGap;
    }
    std::string text() const {
        const std::lock_guard lock(m_mutex);
        return m_text.substr(0, m_text.rfind(kGap));
    }
    /// Waits for as many entries as `expected` has, and takes them away. Returns whether they are those.
    [[nodiscard]] testing::AssertionResult goesOn(const std::string& expected) {
        (void)eventually([&] {
            const std::lock_guard lock(m_mutex);
            return std::ranges::count(m_text, ',') > std::ranges::count(expected, ',');
        });
        const std::lock_guard lock(m_mutex);
        if (!m_text.starts_with(expected + kGap))
            return testing::AssertionFailure() << "it goes on: " << m_text;
        m_text.erase(0, (expected + kGap).size());
        return testing::AssertionSuccess();
    }

private:
    static constexpr char kGap[] = ", ";

    mutable std::mutex m_mutex;
    std::string m_text;
};
