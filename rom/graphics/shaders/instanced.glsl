// The vertex stage of instanced meshes, with wind for foliage.

layout(std140) uniform instance_data { mat4 instances[1000]; };
uniform vec4 instance_offset_world;
uniform float time_phase, wind_intensity, wind_blend_factor;
uniform vec2 wind_normal_a, wind_normal_b;

void main()
{
    mat4 instance = instances[gl_InstanceID];
    vec3 position = (instance * vec4(vertex_position_in, 1)).xyz + instance_offset_world.xyz;
#if defined(WIND_ANIMATION) && WIND_ANIMATION
    float phase = dot(instance[3].xz, vec2(0.13, 0.17)), height = max(vertex_position_in.y, 0.0);
    float gust = 0.6 + 0.3 * sin(time_phase * 3.0 + phase) + 0.1 * sin(time_phase * 11.0 + phase * 3.0);
    position.xz += mix(wind_normal_a, wind_normal_b, wind_blend_factor) * wind_intensity * gust * height * height * 0.006;
#endif
    emit(position);
    v_normal = mat3(instance) * vertex_normal_in;
    v_color = vertex_color_in;
}
