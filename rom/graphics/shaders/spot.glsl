// The light of a spot lamp at a point: its profile, its round edge and its shadow map.

uniform mat4 mat_world_to_shadow;
uniform sampler2DShadow texture_shadow;
uniform sampler2D texture_ies;

vec3 get_spot_light(vec3 position)
{
    vec4 clip = mat_world_to_shadow * vec4(position, 1);
    if (clip.w <= 0.0)
        return vec3(0);
    vec3 map = clip.xyz / clip.w * 0.5 + 0.5;
    float edge = 1.0 - smoothstep(0.4, 0.5, length(map.xy - 0.5));
    return textureLod(texture_ies, map.xy, 0.0).rgb * edge * textureLod(texture_shadow, vec3(map.xy, min(map.z, 1.0)), 0.0);
}
