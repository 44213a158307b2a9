#pragma once

#include "Api/Devices/InterfaceOf.h"

/// Base of the query objects: reaches the interfaces of one object through any one of them.
/// The object is not owned; it usually holds the query object itself.
template <typename Interface>
class InterfaceQueryBase {
public:
    explicit InterfaceQueryBase(Interface* object) : m_object(object) {}

protected:
    bool find(Interface** out) const {
        *out = m_object;
        return *out != nullptr;
    }
    template <typename Other>
    bool find(Other** out) const {
        *out = interfaceOf<Other>(m_object);
        return *out != nullptr;
    }

private:
    Interface* const m_object;
};
