#include "common.glsl"
#include "vertex.glsl"

uniform mat4 mat_world_to_weather_camera, mat_world_to_weather_camera_inverse;
uniform sampler2D texture_depth;

void main()
{
    vec2 clip = (mat_world_to_weather_camera * vec4(to_world(vertex_normal_in), 1)).xy;
    float depth = textureLod(texture_depth, clip * 0.5 + 0.5, 0.0).r;
    vec3 surface = (mat_world_to_weather_camera_inverse * vec4(clip, depth * 2.0 - 1.0, 1)).xyz;
    // Within 8 m, a splash gets no larger on the screen: on a dashboard, it would be a gray lump.
    emit(surface + vertex_position_in * min(distance(surface, camera_position) / 8.0, 1.0));
    v_values = vec3(depth);
}
