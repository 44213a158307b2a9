#pragma once

/// The one object of a plug-in class: made on the first request, on the thread that loads the plug-in, and
/// destroyed with its library. Every module has instances of its own. There is no lock: `GetInstance` may be
/// called from other threads between these two moments.
template <typename T>
class Singleton {
public:
    static T* GetInstance() {
        if (!s_instance) s_instance = new T;
        return s_instance;
    }
    /// The next request makes a new one.
    static void ReleaseInstance() {
        delete s_instance;
        s_instance = nullptr;
    }

private:
    static inline T* s_instance = nullptr;
};
