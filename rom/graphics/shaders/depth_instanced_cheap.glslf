// The depth of instanced meshes.
#include "common.glsl"
#include "fragment.glsl"
#include "depth_only.glsl"
