// The depth of the ocean's surface.
#include "common.glsl"
#include "fragment.glsl"
#include "depth_only.glsl"
