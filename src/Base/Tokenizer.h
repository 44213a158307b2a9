#pragma once

#include <cstdint>
#include <string>
#include <vector>

/// The pieces of a text between any of the delimiter characters; never an empty piece.
std::vector<std::string> Tokenize(const std::string& text, const std::string& delimiters);
std::vector<std::wstring> Tokenize(const std::wstring& text, const std::wstring& delimiters);

/// Reads a version such as "1.2.3.4" and returns 0. Returns -1 and leaves the values untouched when there are
/// not exactly four pieces. Throws std::invalid_argument for a piece without a number and std::out_of_range
/// for one that is too large.
std::int32_t TokenizeVersion(std::int32_t& major, std::int32_t& minor, std::int32_t& revision,
                             std::int32_t& build, const std::string& version);
