#pragma once

class IWQSettings;

/// Devices that speak the WQ packet protocol.
class IWQCommandInternal {
public:
    virtual IWQSettings* getWQSettings() = 0; ///< the host command's own, never null

protected:
    virtual ~IWQCommandInternal() = default;
};
