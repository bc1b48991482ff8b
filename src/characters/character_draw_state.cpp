#include "characters/character_draw_state.h"

#include "characters/character.h"

void c_character_draw_state::get_look_rotations(const c_scene_object_character& character, bool local_only,
                                                mm_mat3& head, mm_mat3& chest, mm_mat3& stomach)
{
    const auto turn = [&](float share)
    {
        mm_mat3 yaw, pitch;
        mat3_set_rotation_y(yaw, character.head_yaw * share);
        mat3_set_rotation_x(pitch, character.head_pitch * share);
        return local_only ? mm_mat3() : yaw * pitch;
    };
    head = turn(0.5f);
    chest = stomach = turn(0.25f);
}

bool c_character_draw_state::aim_lamp(const c_scene_object_character& character)
{
    lamp_transform = character.get_look_frame();
    // In front of the head, which would cast its shadow. In first person there is none, and the lamp would reach the
    // wall that the player stands at.
    const double distance = character.is_local && character.is_first_person ? 0 : 0.2;
    lamp_transform.columns[3].xyz = character.get_head_position() + lamp_transform.columns[2].xyz * distance;
    return false;
}
