// A tick context for components that don't read it.
#pragma once

#include <algorithm>
#include <iterator>

#include "vehicle/framework/component_tick.h"

// Its references point to unrelated memory: they may be passed on but never used.
inline const c_component_tick& unread_update_context()
{
    alignas(16) static void* storage[sizeof(c_component_tick) / sizeof(void*) + 1];
    std::fill(std::begin(storage), std::end(storage), static_cast<void*>(storage));
    return reinterpret_cast<const c_component_tick&>(storage);
}
