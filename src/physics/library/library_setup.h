// Process-wide Bullet setup, needed before the first Bullet object is created.
#pragma once

#include <cstddef>

// Returns 16-byte aligned memory, regardless of the requested alignment.
void* physics_aligned_alloc(size_t size, int alignment);

// Routes Bullet's allocations through the engine's allocator and installs the contact hook. Call it before creating any
// Bullet object: memory from Bullet's own allocator can't be freed afterwards. Thread-safe; only the first call has an
// effect.
void prepare_physics_library();
