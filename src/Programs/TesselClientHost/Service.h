#pragma once

namespace ClientHost {

/// What an accessor of the runtime hands out, or null.
template <typename Result, typename Service>
Service* service(Result (*accessor)(Service**)) {
    Service* found = nullptr;
    return accessor(&found) == 0 ? found : nullptr;
}

} // namespace ClientHost
