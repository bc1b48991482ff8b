// What a character holds, sits on or is carried by. Ids are resolved on use, because their targets may no longer exist.
#pragma once

#include "foundation/math/vector.h"

class mm_archive;

struct c_attachment_scene_object
{
    uint32_t scene_object_id = 0;
    bool is_attached = false;

    void serialize(mm_archive& archive);
    bool operator==(const c_attachment_scene_object&) const = default;
};

// A link to the component at one voxel of a vehicle body.
struct c_attachment_vehicle
{
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;
    mm_vec3i voxel_position;
    bool is_attached = false;

    void serialize(mm_archive& archive);
    bool operator==(const c_attachment_vehicle&) const = default;
};

struct c_character_attach_state
{
    c_attachment_scene_object carrying_object;
    c_attachment_scene_object scene_ladder;
    c_attachment_scene_object animal;
    c_attachment_vehicle vehicle_seat;
    c_attachment_vehicle vehicle_ladder;
    c_attachment_vehicle vehicle_handle_left;
    c_attachment_vehicle vehicle_handle_right;

    void serialize(mm_archive& archive);
    bool operator==(const c_character_attach_state&) const = default;
};
