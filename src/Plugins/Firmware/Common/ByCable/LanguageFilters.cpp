#include "Plugins/Firmware/Common/ByCable/LanguageFilters.h"

#include <algorithm>

void keepOnlyLanguage(std::vector<DFUFileDescriptor>& plan, std::optional<int32_t> language) {
    if (language)
        std::erase_if(plan, [&](const DFUFileDescriptor& each) { return each.languageId != *language; });
    else if (!plan.empty())
        plan.resize(1);
}

void dropOtherLanguagePacks(std::vector<DFUFileDescriptor>& plan, std::optional<int32_t> language) {
    const auto isOtherPack = [&](const DFUFileDescriptor& each) {
        return each.type == DFU_FILE_LANGUAGE && each.languageId != language;
    };
    const auto first = std::ranges::next(plan.begin(), language ? 0 : 2, plan.end());
    plan.erase(std::remove_if(first, plan.end(), isOtherPack), plan.end());
}
