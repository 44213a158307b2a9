#include "Base/VersionComparator.h"

#include "Base/Tokenizer.h"
#include "Base/Trace.h"

#include <algorithm>
#include <stdexcept>

int VersionComparator::compare(std::string first, std::string second, bool commonPartsOnly) {
    normalize(first);
    normalize(second);
    std::vector<std::string> left = Tokenize(first, ".");
    std::vector<std::string> right = Tokenize(second, ".");
    const size_t count =
        commonPartsOnly ? std::min(left.size(), right.size()) : std::max(left.size(), right.size());
    pad(left, count);
    pad(right, count);

    const auto refuse = [&](const char* fault) {
        LOG_ERROR("VersionComparator::compare - %s argument passed (v1: \"%s\", v2:\"%s\")", fault,
                  first.c_str(), second.c_str());
        return -1;
    };
    try {
        for (size_t i = 0; i < count; ++i) {
            const int one = convert(left[i]);
            const int other = convert(right[i]);
            if (one != other) return one > other ? 1 : -1;
        }
        return 0;
    } catch (const std::invalid_argument&) {
        return refuse("Invalid");
    } catch (const std::out_of_range&) {
        return refuse("Out of range");
    }
}

void VersionComparator::normalize(std::string& version) {
    std::ranges::replace(version, '_', '.');
    std::ranges::replace(version, ',', '.');
}

void VersionComparator::pad(std::vector<std::string>& parts, size_t count) {
    if (parts.size() < count) parts.resize(count);
}

int VersionComparator::convert(const std::string& part) {
    return part.empty() ? 0 : std::stoi(part, nullptr, 16);
}
