#include "common.glsl"
#include "vertex.glsl"
#include "instanced.glsl"
