#pragma once

#include <memory>

namespace corvex {

class INetworkChangeListener {
public:
    /// Is called on the notifier's worker thread.
    virtual void onNetworkInterfaceChanged() = 0;

protected:
    ~INetworkChangeListener() = default;
};

/// Tells its listeners when the IPv4 addresses of the network interfaces change, once per change.
class INetworkChangeNotifier {
public:
    /// Returns true when it is watching, also when it already was.
    virtual bool Init() = 0;
    /// Ends the notifier's threads, and always returns true. The owner calls it before destroying the
    /// notifier, never from a listener.
    virtual bool Exit() = 0;
    /// These are refused while the notifier is not watching. A removal waits for a running call of the
    /// listener.
    virtual bool registerCallback(INetworkChangeListener* listener) = 0;
    virtual bool unregisterCallback(INetworkChangeListener* listener) = 0;
    virtual ~INetworkChangeNotifier() = default;
};

std::unique_ptr<INetworkChangeNotifier> createNetworkChangeNotifier();

} // namespace corvex
