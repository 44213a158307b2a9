#include "tools/virtual-headset/SecondGenerationPort.h"

#include "tools/virtual-headset/DescriptorBuilder.h"
#include "tools/virtual-headset/SecondGenerationUsages.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace VirtualWq {

namespace {

using Port = SecondGenerationPort;

// The fields of a report behind its id; the least significant bit or byte comes first.
bool bitAt(const Bytes& report, size_t index) {
    return (numberAt(report, 1 + index / 8, 1) >> index % 8 & 1) != 0;
}

uint16_t wordAt(const Bytes& report, size_t index) {
    return static_cast<uint16_t>(numberAt(report, 1 + 2 * index, 1) | numberAt(report, 2 + 2 * index, 1)
                                                                          << 8);
}

void appendBit(Bytes& report, size_t index, bool isOn) {
    if (index % 8 == 0) report.push_back(0);
    if (isOn) report.back() |= static_cast<uint8_t>(1U << index % 8);
}

Bytes reportOf(uint8_t id, const std::map<uint8_t, uint16_t>& values) {
    Bytes report{id};
    for (const auto& [usage, value] : values)
        report.insert(report.end(), {static_cast<uint8_t>(value), static_cast<uint8_t>(value >> 8)});
    return report;
}

/// Returns whether that has changed the set.
bool put(std::set<uint8_t>& usages, uint8_t usage, bool isOn) {
    return isOn ? usages.insert(usage).second : usages.erase(usage) != 0;
}

} // namespace

/// The dial pad's key lies in the report of the buttons, so those of a display device stay together.
SecondGenerationPort::SecondGenerationPort(Model model, Listener listener, bool hasSpreadButtons,
                                           std::shared_ptr<Temper> temper)
    : m_listener(std::move(listener)), m_temper(std::move(temper)), m_model(std::move(model)),
      m_inputButtons(DescriptorBuilder::Input, InputButtons, 0x20, hasSpreadButtons && !m_model.hasDialPad),
      m_outputButtons(DescriptorBuilder::Output, OutputButtons, 0x60, hasSpreadButtons) {}

Bytes SecondGenerationPort::describe() {
    using B = DescriptorBuilder;
    B builder(Usage::kPage, 3);
    if (m_model.hasDialPad) builder.value(B::Input, InputButtons, Usage::kDialedKey, 8);
    m_inputButtons.describe(builder, m_model.inputButtons);
    m_outputButtons.describe(builder, m_model.outputButtons);
    for (const uint8_t usage : m_model.outputValues)
        builder.value(B::Output, OutputValues, usage, 16);
    for (const auto& [usage, state] : m_model.featureButtons)
        builder.buttons(B::Feature, FeatureButtons, {usage});
    for (const auto& [usage, value] : m_model.featureValues)
        builder.value(B::Feature, FeatureValues, usage, 16);
    for (const auto& [usage, value] : m_model.versionValues)
        builder.value(B::Input, Versions, usage, 16);
    for (const B::Kind kind : {B::Input, B::Output}) {
        if (m_model.hasPipe) builder.value(kind, Pipe, Usage::kPipe, 8, WqResponder::kReportLength - 1);
        builder.value(kind, Wq, Usage::kWq, 8, WqResponder::kReportLength - 1);
    }
    return builder.build();
}

void SecondGenerationPort::plug(const std::string& socketPath, HidSocketDevice::Description description) {
    unplug();
    const std::scoped_lock lock(m_mutex, m_connection);
    description.descriptor = describe();
    m_inputs.clear();
    m_outputs.clear();
    m_device = std::make_unique<HidSocketDevice>(
        socketPath, description,
        Temper::over(m_temper, [this](HidSocketDevice::Request request,
                                      Bytes& report) { return answer(request, report); }),
        m_listener.unplugged);
}

void SecondGenerationPort::unplug() {
    std::unique_ptr<HidSocketDevice> unplugged;
    const std::lock_guard lock(m_connection);
    unplugged.swap(m_device);
}

void SecondGenerationPort::send(const Bytes& report) {
    const std::lock_guard lock(m_connection);
    if (m_device) m_device->sendInput(report);
}

void SecondGenerationPort::setInput(uint8_t usage, bool isOn) {
    changeInput(usage, isOn, 0);
}

void SecondGenerationPort::toggleInput(uint8_t usage) {
    changeInput(usage, {}, 0);
}

void SecondGenerationPort::press(uint8_t usage, uint8_t key) {
    changeInput(usage, true, key);
    changeInput(usage, false, 0);
}

void SecondGenerationPort::changeInput(uint8_t usage, std::optional<bool> isOn, uint8_t key) {
    const std::lock_guard lock(m_mutex);
    if (std::ranges::count(m_model.inputButtons, usage) == 0) return;
    put(m_inputs, usage, isOn.value_or(!m_inputs.contains(usage)));
    m_key = key;
    for (const Bytes& report : m_inputButtons.split(inputReport()))
        send(report);
}

Bytes SecondGenerationPort::inputReport() const {
    Bytes report{InputButtons};
    if (m_model.hasDialPad) report.push_back(m_key);
    for (size_t i = 0; i < m_model.inputButtons.size(); ++i)
        appendBit(report, i, m_inputs.contains(m_model.inputButtons[i]));
    return report;
}

void SecondGenerationPort::sendVersions() {
    if (!m_model.versionValues.empty()) send(reportOf(Versions, m_model.versionValues));
}

uint16_t SecondGenerationPort::feature(uint8_t usage) const {
    const std::lock_guard lock(m_mutex);
    if (m_model.featureButtons.contains(usage)) return m_model.featureButtons.at(usage);
    return m_model.featureValues.contains(usage) ? m_model.featureValues.at(usage) : 0;
}

bool SecondGenerationPort::setFeature(uint8_t usage, uint16_t value) {
    const std::lock_guard lock(m_mutex);
    if (m_model.featureButtons.contains(usage))
        return std::exchange(m_model.featureButtons[usage], value != 0) != (value != 0);
    return m_model.featureValues.contains(usage) &&
           std::exchange(m_model.featureValues[usage], value) != value;
}

bool SecondGenerationPort::isOutputOn(uint8_t usage) const {
    const std::lock_guard lock(m_mutex);
    return m_outputs.contains(usage);
}

HidSocketDevice::Status SecondGenerationPort::answer(HidSocketDevice::Request request, Bytes& report) {
    if (report.empty()) return HidSocketDevice::Failed;
    if (const auto status = m_listener.screen(request, report); status != HidSocketDevice::Done)
        return status;
    if (request == HidSocketDevice::OutputReport) {
        takeOutput(m_outputButtons.join(report));
        return HidSocketDevice::Done;
    }
    const std::lock_guard lock(m_mutex);
    if (request == HidSocketDevice::SetFeature)
        return writeFeatures(report) ? HidSocketDevice::Done : HidSocketDevice::Failed;
    const std::optional<Bytes> found = read(request, report[0]);
    if (found) report = *found;
    return found ? HidSocketDevice::Done : HidSocketDevice::Failed;
}

void SecondGenerationPort::takeOutput(const Bytes& report) {
    if (report[0] == Pipe || report[0] == Wq) return m_listener.raw(report);
    std::vector<std::pair<uint8_t, uint16_t>> changes;
    {
        const std::lock_guard lock(m_mutex);
        for (size_t i = 0; report[0] == OutputButtons && i < m_model.outputButtons.size(); ++i)
            if (put(m_outputs, m_model.outputButtons[i], bitAt(report, i)))
                changes.emplace_back(m_model.outputButtons[i], bitAt(report, i));
        for (size_t i = 0; report[0] == OutputValues && i < m_model.outputValues.size(); ++i)
            if (wordAt(report, i) != 0) changes.emplace_back(m_model.outputValues[i], wordAt(report, i));
    }
    for (const auto& [usage, value] : changes)
        m_listener.output(usage, value);
}

std::optional<Bytes> SecondGenerationPort::read(HidSocketDevice::Request request, uint8_t id) const {
    if (request == HidSocketDevice::GetInputReport) {
        if (id == InputButtons) return inputReport();
        if (id == Versions) return reportOf(id, m_model.versionValues);
        return {};
    }
    if (id == FeatureValues) return reportOf(id, m_model.featureValues);
    if (id != FeatureButtons) return {};
    Bytes report{id};
    size_t index = 0;
    for (const auto& [usage, isOn] : m_model.featureButtons)
        appendBit(report, index++, isOn);
    return report;
}

bool SecondGenerationPort::writeFeatures(const Bytes& report) {
    size_t index = 0;
    if (report[0] == FeatureButtons)
        for (auto& [usage, isOn] : m_model.featureButtons)
            isOn = bitAt(report, index++);
    if (report[0] == FeatureValues)
        for (auto& [usage, value] : m_model.featureValues)
            value = wordAt(report, index++);
    return index != 0;
}

} // namespace VirtualWq
