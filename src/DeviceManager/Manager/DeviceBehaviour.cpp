#include "DeviceManager/Manager/DeviceBehaviour.h"

#include "DeviceManager/BrevoDevice/BrevoCommand.h"
#include "DeviceManager/ChimehallDevice/ChimehallCommand.h"
#include "DeviceManager/ChimehallDevice/ChimehallDeviceListener.h"
#include "DeviceManager/ChimehallDevice/ChimehallEvent.h"
#include "DeviceManager/CindrelDevice/Cindrel5Command.h"
#include "DeviceManager/CindrelDevice/Cindrel5Event.h"
#include "DeviceManager/CindrelDevice/CindrelCommand.h"
#include "DeviceManager/CindrelDevice/CindrelEvent.h"
#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/VideoBaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/VideoBaseDeviceListener.h"
#include "DeviceManager/FirstGeneration/VideoBaseHostCommand.h"
#include "DeviceManager/GorvathDevice/VessaCommand.h"
#include "DeviceManager/GorvathDevice/VessaDeviceListener.h"
#include "DeviceManager/GorvathDevice/VessaEvent.h"
#include "DeviceManager/Manager/DeviceManager.h"
#include "DeviceManager/MarivoDevice/MarivoCommand.h"
#include "DeviceManager/MarivoDevice/MarivoEvent.h"
#include "DeviceManager/OrrinDevice/OrrinCommand.h"
#include "DeviceManager/OrrinDevice/OrrinEvent.h"
#include "DeviceManager/OstrelDevice/OstrelCommand.h"
#include "DeviceManager/OstrelDevice/OstrelEvent.h"
#include "DeviceManager/OstrelDevice/Vt6DongleCommand.h"
#include "DeviceManager/OstrelDevice/Vt6HostCommand.h"
#include "DeviceManager/SeaborneDevice/SeaborneHostCommand.h"
#include "DeviceManager/SelvaneDevice/SelvaneCommand.h"
#include "DeviceManager/TavikDevice/TavikHostCommand.h"
#include "DeviceManager/VenloDevice/VenloCommand.h"
#include "DeviceManager/VenloDevice/VenloDeviceListener.h"

namespace {

template <typename Handler>
struct Class {
    const wchar_t* name;
    Handler* (*make)(IDevice* device);
};

template <typename Handler, typename Type>
Handler* make(IDevice* device) {
    return new Type(device);
}

template <typename Type>
constexpr auto command = make<IHostCommandDisposable, Type>;
template <typename Type>
constexpr auto events = make<IDeviceEventsDisposable, Type>;
template <typename Type>
constexpr auto listener = make<IDeviceListenerDisposable, Type>;

// clang-format off
constexpr Class<IHostCommandDisposable> kHostCommands[] = {
    {L"VideoBaseHostCommand",    command<VideoBaseHostCommand>},
    {L"VessaCommand",            command<VessaCommand>},
    {L"OstrelCommand",           command<OstrelCommand>},
    {L"Vt6DongleCommand",        command<Vt6DongleCommand>},
    {L"SeaborneHostCommand",     command<SeaborneHostCommand>},
    {L"OrrinCommand",            command<OrrinCommand>},
    {L"MarivoCommand",           command<MarivoCommand>},
    {L"BrevoCommand",            command<BrevoCommand>},
    {L"VenloCommand",            command<VenloCommand>},
    {L"SelvaneCommand",          command<SelvaneCommand>},
    {L"TavikHostCommand",        command<TavikHostCommand>},
    {L"Vt6HostCommand",          command<Vt6HostCommand>},
    {L"ChimehallCommand",        command<ChimehallCommand>},
    {L"CindrelCommand",          command<CindrelCommand>},
    {L"Cindrel5Command",         command<Cindrel5Command>},
};

constexpr Class<IDeviceEventsDisposable> kDeviceEvents[] = {
    {L"VideoBaseDeviceEvents",   events<VideoBaseDeviceEvents>},
    {L"VessaEvent",              events<VessaEvent>},
    {L"OstrelEvent",             events<OstrelEvent>},
    {L"OrrinEvent",              events<OrrinEvent>},
    {L"MarivoEvent",             events<MarivoEvent>},
    {L"ChimehallEvent",          events<ChimehallEvent>},
    {L"CindrelEvent",            events<CindrelEvent>},
    {L"Cindrel5Event",           events<Cindrel5Event>},
    {L"VenloEvent",              events<BaseDeviceEvents>},
    {L"BrevoEvent",              events<BaseDeviceEvents>},
};

constexpr Class<IDeviceListenerDisposable> kDeviceListeners[] = {
    {L"VideoBaseDeviceListener", listener<VideoBaseDeviceListener>},
    {L"ChimehallDeviceListener", listener<ChimehallDeviceListener>},
    {L"VessaDeviceListener",     listener<VessaDeviceListener>},
    {L"VenloDeviceListener",     listener<VenloDeviceListener>},
    {L"BrevoDeviceListener",     listener<BaseDisplayDeviceListener>},
};
// clang-format on

} // namespace

int SetupDeviceBehaviour(DeviceManager& manager) {
    FUNCLOG;
    for (const auto& one : kHostCommands)
        manager.AddBehaveHC(one.name, one.make);
    for (const auto& one : kDeviceEvents)
        manager.AddBehaveDE(one.name, one.make);
    for (const auto& one : kDeviceListeners)
        manager.AddBehaveDL(one.name, one.make);
    return 0;
}
