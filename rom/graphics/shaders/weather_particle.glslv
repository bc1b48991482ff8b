#include "common.glsl"
#include "vertex.glsl"

void main() { emit(to_world(vertex_position_in)); }
