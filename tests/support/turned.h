// Rotations of components, as vehicle_design::turn takes them.
#pragma once

namespace turned
{
inline constexpr const char* upside_down = "-1,0,0,0,-1,0,0,0,1";
inline constexpr const char* back = "-1,0,0,0,1,0,0,0,-1";
inline constexpr const char* y_to_x = "0,-1,0,1,0,0,0,0,1";
inline constexpr const char* y_to_minus_x = "0,1,0,-1,0,0,0,0,1";
inline constexpr const char* y_to_minus_z = "1,0,0,0,0,-1,0,1,0";
inline constexpr const char* z_down = "1,0,0,0,0,1,0,-1,0";
inline constexpr const char* as_wheel = "0,0,-1,-1,0,0,0,1,0"; // on the -x side; mirror y for the other side
} // namespace turned
