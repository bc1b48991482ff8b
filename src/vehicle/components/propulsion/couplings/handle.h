// A handle that characters can hold on to.
#pragma once

#include "vehicle/framework/component_base.h"

class c_scene_object_character;

class c_scene_vehicle_component_handle : public c_scene_vehicle_component_extended_base
{
public:
    uint32_t get_type() const override { return 22; }
    c_scene_vehicle_component_handle* as_handle() override { return this; }
    bool accepts_use_at(const mm_vec3& point) const override { return true; }

    void remove_attached(c_scene_object_character* character)
    {
        for (uint32_t i = 0; i < attached_characters.size(); ++i)
            if (attached_characters[i] == character)
                return attached_characters.remove_at(i);
    }

    mm_ring_queue<c_scene_object_character*> attached_characters; // characters add and remove themselves
};
