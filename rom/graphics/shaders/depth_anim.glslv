#include "common.glsl"
#include "vertex.glsl"
#define SINGLE_POSE
#include "skinned.glsl"
