// Rain and snow, except where the rain map shows a shelter.
#include "common.glsl"
#include "fragment.glsl"

uniform mat4 mat_world_to_weather_camera;
uniform sampler2D texture_depth;
uniform vec3 color_particle;

void main()
{
    vec3 map = (mat_world_to_weather_camera * vec4(v_position, 1)).xyz * 0.5 + 0.5;
    if (map.z > texture(texture_depth, map.xy).r)
        discard;
    write_gbuffer(vec3(0, 1, 0), light_factor, to_gamma(color_particle));
}
