#include "common.glsl"
#include "vertex.glsl"
#include "waves.glsl"
