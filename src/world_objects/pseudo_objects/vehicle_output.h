// Creates the objects that vehicles launch, mine, eject or hold in storage. They count for the vehicle's owner.
#pragma once

#include "world_objects/pseudo_objects/pseudo_object.h"

class c_scene;
class mm_network_api;

// Adds an object like c_pseudo_object_table::add_object. If the owner's vehicles have made too many live ones of the
// type, the oldest of these is removed, but nothing that the owner has dropped. Drill rods are limited later, see
// limit_loose_drill_rods, because rigs hold most of them.
c_pseudo_object& add_vehicle_object(c_scene& scene, const mm_network_api& network, uint32_t vehicle_id,
                                    const mm_mat4d& transform, e_dynamic_object_type type);
