#include "scene/streaming/stored_characters.h"

#include "characters/character.h"
#include "foundation/math/rigid_transform.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

void remember_vehicle(const c_scene& scene, c_pseudo_object& character)
{
    const c_scene_object_character* const body = character.get_character();
    const c_vehicle_record* const vehicle =
        body ? scene.vehicles->find_record(body->get_support().vehicle_id) : nullptr;
    character.stored_vehicle_id = vehicle ? vehicle->id : 0;
    character.stored_place =
        vehicle ? mat4d_inverse_transform_point(vehicle->transform, character.get_position()) : mm_vec3d();
}

void follow_vehicle(const c_scene& scene, c_pseudo_object& object)
{
    if (object.stored_vehicle_id == 0 || object.state != e_pseudo_object_state::dormant)
        return;
    const c_vehicle_record* const vehicle = scene.vehicles->find_record(object.stored_vehicle_id);
    if (vehicle && !vehicle->remove_requested)
        scene.dynamics->move_object(object, limit_position(vehicle->transform * object.stored_place));
}
