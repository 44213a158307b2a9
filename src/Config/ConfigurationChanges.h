#pragma once

#include <json/value.h>

/// Applies to `file` what has changed from `before` to `after`, two snapshots of this program's
/// configuration. Everything else stays as it is in the file, because an administrator or another run of the
/// program may have written it meanwhile. Preferences and plug-ins are merged one by one, and the cloud's
/// tokens as a whole.
void applyChanges(Json::Value& file, const Json::Value& before, const Json::Value& after);
