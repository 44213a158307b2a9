#pragma once

/// The one object of a plug-in class: made on the first request, on the thread that loads the plug-in, and
/// destroyed with its library. Every module has instances of its own. There is no lock, so other threads may
/// call `GetInstance` only after the object was made and before it is released.
template <typename T>
class Singleton {
public:
    static T* GetInstance() {
        if (!s_instance) s_instance = new T;
        return s_instance;
    }
    /// Destroys the object. The next `GetInstance` makes a new one.
    static void ReleaseInstance() {
        delete s_instance;
        s_instance = nullptr;
    }

private:
    static inline T* s_instance = nullptr;
};
