#include "DeviceManager/Manager/DeviceBehaviour.h"

#include "Base/DLLwrap.h"
#include "DeviceManager/Families/Brevo/BrevoCommand.h"
#include "DeviceManager/Families/Chimehall/ChimehallCommand.h"
#include "DeviceManager/Families/Chimehall/ChimehallDeviceListener.h"
#include "DeviceManager/Families/Chimehall/ChimehallEvent.h"
#include "DeviceManager/Families/Cindrel/Cindrel5Command.h"
#include "DeviceManager/Families/Cindrel/Cindrel5Event.h"
#include "DeviceManager/Families/Cindrel/CindrelCommand.h"
#include "DeviceManager/Families/Cindrel/CindrelEvent.h"
#include "DeviceManager/Families/Gorvath/VessaCommand.h"
#include "DeviceManager/Families/Gorvath/VessaDeviceListener.h"
#include "DeviceManager/Families/Gorvath/VessaEvent.h"
#include "DeviceManager/Families/Marivo/MarivoCommand.h"
#include "DeviceManager/Families/Marivo/MarivoEvent.h"
#include "DeviceManager/Families/Orrin/OrrinCommand.h"
#include "DeviceManager/Families/Orrin/OrrinEvent.h"
#include "DeviceManager/Families/Ostrel/OstrelCommand.h"
#include "DeviceManager/Families/Ostrel/OstrelEvent.h"
#include "DeviceManager/Families/Ostrel/Vt6DongleCommand.h"
#include "DeviceManager/Families/Ostrel/Vt6HostCommand.h"
#include "DeviceManager/Families/Seaborne/SeaborneHostCommand.h"
#include "DeviceManager/Families/Selvane/SelvaneCommand.h"
#include "DeviceManager/Families/Tavik/TavikHostCommand.h"
#include "DeviceManager/Families/Venlo/VenloCommand.h"
#include "DeviceManager/Families/Venlo/VenloDeviceListener.h"
#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/VideoBaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/VideoBaseDeviceListener.h"
#include "DeviceManager/FirstGeneration/VideoBaseHostCommand.h"
#include "DeviceManager/Manager/DeviceManager.h"
#include "DeviceManager/SecondGeneration/Events/BaseDeviceEvents2.h"
#include "DeviceManager/SecondGeneration/Events/BaseDeviceListener2.h"
#include "DeviceManager/SecondGeneration/Events/BaseDisplayDeviceListener2.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"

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

// The second generation's objects are wrapped in `DLLwrap`, which counts them. Modules that share the
// framework's counter stay loaded while one of them lives.
// clang-format off
constexpr Class<IHostCommandDisposable> kHostCommands[] = {
    {L"BaseHostCommand2",        command<DLLwrap<BaseHostCommand2>>},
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
    {L"BaseDeviceEvents2",       events<DLLwrap<BaseDeviceEvents2>>},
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
    {L"BaseDeviceListener2",        listener<DLLwrap<BaseDeviceListener2>>},
    {L"BaseDisplayDeviceListener2", listener<DLLwrap<BaseDisplayDeviceListener2>>},
    {L"VideoBaseDeviceListener",    listener<VideoBaseDeviceListener>},
    {L"ChimehallDeviceListener",    listener<ChimehallDeviceListener>},
    {L"VessaDeviceListener",        listener<VessaDeviceListener>},
    {L"VenloDeviceListener",        listener<VenloDeviceListener>},
    {L"BrevoDeviceListener",        listener<BaseDisplayDeviceListener>},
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
