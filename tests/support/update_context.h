// For the tick of components that don't look at what it hands them.
#pragma once

#include <algorithm>
#include <iterator>

#include "vehicle/framework/component_tick.h"

// Its references lead to this memory itself: passing them on is all that they allow.
inline const c_component_tick& unread_update_context()
{
    alignas(16) static void* storage[sizeof(c_component_tick) / sizeof(void*) + 1];
    std::fill(std::begin(storage), std::end(storage), static_cast<void*>(storage));
    return reinterpret_cast<const c_component_tick&>(storage);
}
