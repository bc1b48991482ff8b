#include "common.glsl"
#include "vertex.glsl"
#include "screen_quad.glsl"
