#pragma once

namespace ClientHost {

/// Calls an accessor of the runtime and returns its service, or null when the accessor fails.
template <typename Result, typename Service>
Service* service(Result (*accessor)(Service**)) {
    Service* found = nullptr;
    return accessor(&found) == 0 ? found : nullptr;
}

} // namespace ClientHost
