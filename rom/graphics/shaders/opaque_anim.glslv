#include "common.glsl"
#include "vertex.glsl"
#include "skinned.glsl"
