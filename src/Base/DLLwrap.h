#pragma once

#include <cstdint>
#include <utility>

/// These count the living objects that a loadable module has handed out. The module may be unloaded while
/// there are none. They may be called from any thread.
///
/// A module that links only `Tesselkit` counts together with the framework. One that has `DLLwrap.cpp` among
/// its own sources counts for itself.
extern "C" {
void DLLwrap_IncRefCnt();
void DLLwrap_DecRefCnt();
int32_t DLLwrap_GetRefCnt();
}

/// An object that a module hands out, counted from its construction until its `Release`, the only way to end
/// it.
template <typename T>
class DLLwrap : public T {
public:
    template <typename... Arguments>
    explicit DLLwrap(Arguments&&... arguments) : T(std::forward<Arguments>(arguments)...) {
        DLLwrap_IncRefCnt();
    }
    void Release() override {
        T::Release(); // destroys this object
        DLLwrap_DecRefCnt();
    }
};
