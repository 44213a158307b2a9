#pragma once

#include "tools/virtual-headset/DescriptorBuilder.h"
#include "tools/virtual-headset/SecondGenerationUsages.h"
#include "tools/virtual-headset/WqResponder.h"

namespace VirtualWq {

constexpr uint8_t kSignOnReport = 3;

/// Adds the least by which a device with a descriptor of its own speaks WQ.
inline DescriptorBuilder& addWqReports(DescriptorBuilder& builder) {
    return builder.page(Usage::kPage)
        .value(DescriptorBuilder::Output, kSignOnReport, Usage::kSignOn, 16)
        .value(DescriptorBuilder::Output, WqResponder::kReportId, Usage::kWq, 8,
               WqResponder::kReportLength - 1)
        .value(DescriptorBuilder::Input, WqResponder::kReportId, Usage::kWq, 8,
               WqResponder::kReportLength - 1);
}

} // namespace VirtualWq
