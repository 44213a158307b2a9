#pragma once

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"

/// Runs `call` on the extension interface `Interface` of a host command, inside `DM_xcptnet`. Returns
/// `missing` when the host command is null or does not implement the interface.
template <typename Interface, typename Call>
DMResult callHostCommand(IHostCommand* command, DMResult missing, Call&& call) {
    return DM_xcptnet([&] {
        Interface* const extension = interfaceOf<Interface>(command);
        return extension ? call(*extension) : missing;
    });
}
