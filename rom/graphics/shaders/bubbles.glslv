#include "common.glsl"
#include "vertex.glsl"
#include "sprite.glsl"
