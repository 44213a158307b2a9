#pragma once

class IDeviceManager;
class UpdateRequesterImp;

/// Gives the requester a handler factory that knows the built-in handlers and the folder of the device
/// plug-ins. The device manager must outlive the requester. Returns 0.
int SetupDfuBehaviour(IDeviceManager& deviceManager, UpdateRequesterImp& requester);
