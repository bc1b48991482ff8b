// What the physics library needs from the process before its first object is made.
#pragma once

#include <cstddef>

/// 16-byte aligned, whatever alignment is asked for.
void* physics_aligned_alloc(size_t size, int alignment);

/// Sends all allocations of the physics library through the engine's allocator and installs the contact hook. Whoever
/// makes a library object calls this first: what the library's own allocator made can't be freed afterwards. Any thread
/// may call it; only the first call does something.
void prepare_physics_library();
