// The most voxels that a vehicle file may fill.
#pragma once

#include <cstdint>

// The largest workbench holds 1.9 million. Without a limit, a small file could fill the whole grid with large
// components, which takes tens of gigabytes.
inline constexpr uint32_t max_vehicle_voxels = 2'000'000;
