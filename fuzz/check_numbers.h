// Checks that hostile input has left no invalid number in a world.
#pragma once

#include <cmath>

#include "physics/physics_scene_object.h"
#include "require.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

inline void check_numbers(const c_scene_vehicle& vehicle)
{
    for (const auto& body : vehicle.bodies)
        for (uint32_t i = 0; body->physics_object && i < 16; ++i)
            require(std::isfinite(body->physics_object->transform[i]));
}

inline void check_numbers(const c_scene& scene)
{
    for (const auto& object : scene.dynamics->objects)
    {
        const mm_vec3d& position = object->get_position();
        require(std::isfinite(position.x + position.y + position.z));
    }
    for (const auto& entry : scene.local_vehicles->entries)
        if (entry->is_ready())
            check_numbers(*entry->vehicle);
}
