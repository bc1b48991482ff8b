// The vertex stage of ocean patches. The tsunami and the whirlpool have the heights of c_ocean_tsunami_sample.

uniform sampler2D texture_wave_height_scale;
uniform bool is_scale_height;
uniform float world_to_texture_scale, wave_timer, wave_magnitude, whirlpool_factor;
uniform vec3 wave_origin;

float get_event_height(vec2 world)
{
    float reach = 0.01 * distance(world, wave_origin.xz);
    if (whirlpool_factor > 0.5)
        return reach < PI ? (0.033 - 0.33 / (reach * reach + 0.33)) * 100.0 * wave_magnitude : 0.0;
    float phase = reach - 0.2 * wave_timer;
    return abs(phase) < PI - 0.1 ? (1.0 / (phase * phase + 1.0) - 0.1) * 100.0 * wave_magnitude : 0.0;
}

void main()
{
    vec3 position = to_world(vertex_position_in * vec3(1, 0, 1));
    vec2 world = position.xz - graphics_offset.xz;
    v_uv = world * world_to_texture_scale + 0.5;
    float scale = is_scale_height ? textureLod(texture_wave_height_scale, v_uv, 0.0).r : 1.0;
    float lift = scale * mat_world[1].y, event = get_event_height(world);
    position.y += vertex_position_in.y * lift + event;
    emit(position);

    vec2 slope = vertex_normal_in.xz / max(vertex_normal_in.y, 0.1) * lift / vec2(mat_world[0].x, mat_world[2].z);
    slope += event - vec2(get_event_height(world + vec2(1, 0)), get_event_height(world + vec2(0, 1)));
    v_normal = vec3(slope.x, 1, slope.y);
    v_values = vec3(world, vertex_coord0_in.x * scale); // z is the foam on the crests.
}
