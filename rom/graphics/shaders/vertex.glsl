// The attributes and outputs of vertex stages. A program reads only the attributes that its layout has.

in vec3 vertex_position_in, vertex_normal_in, vertex_velocity_in, vertex_binormal_in;
in vec4 vertex_color_in, vertex_bone_weights_in;
in vec2 vertex_coord0_in;

out vec3 v_position, v_normal, v_values;
out vec4 v_color, v_clip, v_clip_prev, v_clip_next;
out vec2 v_uv;
invariant gl_Position;

void emit_moving(vec3 position, vec3 previous, vec3 next)
{
    v_position = position;
    gl_Position = v_clip = mat_view_proj * vec4(position, 1);
    v_clip_prev = mat_view_proj_prev * vec4(previous, 1);
    v_clip_next = mat_view_proj_next * vec4(next, 1);
}

void emit(vec3 position) { emit_moving(position, position, position); }
vec3 to_world(vec3 local) { return (mat_world * vec4(local, 1)).xyz; }

// Places a vertex of a mesh that has a previous and a next transform.
void emit_local(vec3 local, vec3 previous, vec3 next)
{
    emit_moving(to_world(local), (mat_world_prev * vec4(previous, 1)).xyz, (mat_world_next * vec4(next, 1)).xyz);
}
