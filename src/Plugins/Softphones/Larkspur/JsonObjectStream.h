#pragma once

#include <functional>
#include <string>
#include <string_view>

/// Cuts a stream of bytes into its JSON objects, however the bytes arrive. What lies between two objects is
/// skipped, and so is an object that a zero byte cuts off. For one thread.
class JsonObjectStream {
public:
    /// Calls `complete` with each object that ends in these bytes.
    void add(std::string_view bytes, const std::function<void(const std::string& object)>& complete);
    /// Forgets an object that has begun.
    void clear() { *this = {}; }

private:
    static constexpr size_t kLargestObject = 1 << 20;

    bool append(char byte); ///< true when the object is complete

    std::string m_object;
    int m_depth = 0;
    bool m_inText = false;
    bool m_escaped = false;
};
