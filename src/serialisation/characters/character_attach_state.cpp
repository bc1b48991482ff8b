#include "serialisation/characters/character_attach_state.h"

#include "foundation/io/archive.h"

void c_attachment_scene_object::serialize(mm_archive& archive)
{
    archive.serialize("scene_object_id", scene_object_id);
    archive.serialize("is_attached", is_attached);
}

void c_attachment_vehicle::serialize(mm_archive& archive)
{
    archive.serialize("vehicle_id", vehicle_id);
    archive.serialize("body_index", body_index);
    archive.serialize("voxel_position", voxel_position);
    archive.serialize("is_attached", is_attached);
}

void c_character_attach_state::serialize(mm_archive& archive)
{
    archive.serialize("attachment_carrying_object", carrying_object);
    archive.serialize("attachment_scene_ladder", scene_ladder);
    archive.serialize("attachment_vehicle_seat", vehicle_seat);
    archive.serialize("attachment_vehicle_ladder", vehicle_ladder);
    archive.serialize("attachment_vehicle_handle_left", vehicle_handle_left);
    archive.serialize("attachment_vehicle_handle_right", vehicle_handle_right);
    archive.serialize("attachment_animal", animal);
}
