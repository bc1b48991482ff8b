// The depth of a skinned mesh.
#include "common.glsl"
#include "fragment.glsl"
#include "depth_only.glsl"
