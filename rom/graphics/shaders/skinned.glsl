// The vertex stage of skinned meshes. The bone attribute holds two indices, then their weights.

uniform mat4 bone_matrices[64];
#ifdef SINGLE_POSE
#define bone_matrices_prev bone_matrices
#else
uniform mat4 bone_matrices_prev[64];
#endif
uniform float blend_factor, bone_clip_weight;
uniform int bone_clip_index;

void main()
{
    ivec2 bones = clamp(ivec2(vertex_bone_weights_in.xy + 0.5), 0, 63);
    vec2 weights = vertex_bone_weights_in.zw;
    mat4 next = bone_matrices[bones.x] * weights.x + bone_matrices[bones.y] * weights.y;
    mat4 previous = bone_matrices_prev[bones.x] * weights.x + bone_matrices_prev[bones.y] * weights.y;
    mat4 pose = previous + (next - previous) * blend_factor;
    vec4 local = vec4(vertex_position_in, 1);
    emit_local((pose * local).xyz, (previous * local).xyz, (next * local).xyz);
    v_normal = mat3(mat_world) * mat3(pose) * vertex_normal_in;
    v_color = vertex_color_in;
    // Positive where the clipped bone hides the mesh.
    v_values = vec3(dot(vec2(equal(bones, ivec2(bone_clip_index))), weights) - max(bone_clip_weight, 0.001));
}
