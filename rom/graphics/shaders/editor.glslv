#include "common.glsl"
#include "vertex.glsl"
#include "mesh.glsl"
