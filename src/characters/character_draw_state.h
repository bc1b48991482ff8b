// The values of one character that only drawing writes and reads. The dedicated server has none.
#pragma once

#include "characters/skeletal_animation.h"

class c_scene_object_character;

struct c_character_draw_state
{
    // Returns the rotations that turn head, chest and stomach towards the look direction: the identity with
    // `local_only`.
    static void get_look_rotations(const c_scene_object_character& character, bool local_only, mm_mat3& head,
                                   mm_mat3& chest, mm_mat3& stomach);

    // Places the lamp at the head, shining along the look direction. Returns false: the caller may still move the
    // local character's lamp with the camera.
    bool aim_lamp(const c_scene_object_character& character);

    mm_mat4d render_transform;
    mm_mat4d previous_render_transform;
    c_bone_matrices palette;
    c_bone_matrices previous_palette;
    bool was_drawn = false; // in the last frame

    // In model space, cached from the last pose.
    mm_mat4 right_hand;
    mm_mat4 previous_right_hand;
    mm_mat4 right_shoulder;
    mm_mat4 chest;
    mm_mat4 head;

    mm_mat4d lamp_transform;
    mm_mat4d previous_lamp_transform;
    bool was_lamp_lit = false; // in the last frame

    mm_vec3 first_person_offset;
    bool use_first_person_offset = false;
    bool is_offset_suppressed = false;

    // While the weight is 0, the arms follow the clips.
    float aim_weight = 0;
    float aim_blend = 0;
    std::array<mm_mat4, 3> right_aim_pose; // shoulder, elbow, hand
    std::array<mm_mat4, 3> left_aim_pose;
};
