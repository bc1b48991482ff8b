// For the tick of components that don't look at what it hands them.
#pragma once

#include "vehicle/framework/component_update_context.h"

inline const c_component_update_context& unread_update_context()
{
    alignas(c_component_update_context) static std::byte storage[sizeof(c_component_update_context)] = {};
    return reinterpret_cast<const c_component_update_context&>(storage);
}
