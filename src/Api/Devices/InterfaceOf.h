#pragma once

#include <memory>

/// Asks a part of a device for one of its abilities: the host command, the events object, the listener, the
/// extension, or the device object itself. Returns null when there is no such part or it lacks the interface.
///
///     if (auto* const settings = interfaceOf<IDeviceSettings>(command)) settings->getSetting(…);
template <typename Interface, typename Part>
Interface* interfaceOf(Part* part) {
    return dynamic_cast<Interface*>(part);
}

/// The result keeps the part alive.
template <typename Interface, typename Part>
std::shared_ptr<Interface> interfaceOf(const std::shared_ptr<Part>& part) {
    return std::dynamic_pointer_cast<Interface>(part);
}
