#pragma once

#include "Platform/ChildProcess.h"

#include <filesystem>
#include <memory>

/// Starts a real directory server on the ports 389 and 636, so the test needs a network of its own. It knows
/// the test's user, in the groups "Sales" and "Süd", and "anna". Its files, among them "certificate", go into
/// `folder`. Returns when it answers, or null. It is killed when the pointer goes.
std::shared_ptr<Platform::ChildProcess> startDirectoryServer(const std::filesystem::path& folder);
