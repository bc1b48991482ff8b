// The depth of a rigid mesh.
#include "common.glsl"
#include "fragment.glsl"
#include "depth_only.glsl"
