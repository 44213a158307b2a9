#pragma once

#include <json/value.h>

/// Brings into `file` what has changed from `before` to `after`, two documents that this program made of its
/// own configuration. All else stays as the file has it, which an administrator or another run of the program
/// may have written meanwhile. Preferences and plug-ins change one by one, and the cloud's tokens as a whole.
void applyChanges(Json::Value& file, const Json::Value& before, const Json::Value& after);
