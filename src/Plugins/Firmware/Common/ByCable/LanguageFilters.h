#pragma once

#include "Api/Firmware/FirmwareTypes.h"

#include <optional>
#include <vector>

/// The two ways in which a plan is reduced to the language that the user chose. Both keep the order.

/// For archives in which each component is the whole firmware in one language. Only the components of
/// `language` remain, which may be none; without a choice, only the first component.
void keepOnlyLanguage(std::vector<DFUFileDescriptor>& plan, std::optional<int32_t> language);

/// For archives with language packs beside the firmware. Drops the packs of other languages. Without a choice
/// it drops all packs after the second component.
void dropOtherLanguagePacks(std::vector<DFUFileDescriptor>& plan, std::optional<int32_t> language);
