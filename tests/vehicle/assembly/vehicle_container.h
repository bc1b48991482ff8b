// A container that loads and ticks vehicles of plain blocks on a calm sea.
#pragma once

#include "physics/physics_scene_object.h"
#include "vehicle/assembly/calm_sea.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/part_folder.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <thread>

struct vehicle_container : testing::Test, protected part_folder, calm_sea
{
    c_vehicle_local_container_entry& load(uint32_t id, const mm_mat4d& transform, const std::string& components)
    {
        const std::string text = "<vehicle data_version=\"3\"><bodies><body unique_id=\"1\"><components>" + components +
                                 "</components></body></bodies></vehicle>";
        c_vehicle_local_container_entry& entry = container.add_entry(id, transform);
        container.queue_load(entry, mm_buffer(text.data(), static_cast<uint32_t>(text.size())), *library);
        while (!container.is_loaded(entry))
            std::this_thread::yield();
        EXPECT_FALSE(entry.vehicle->load_failed);
        container.make_ready(entry, {world.physics, sounds}, true);
        return entry;
    }
    static std::string block(int x, int y, int z)
    {
        return "<c><o r=\"1,0,0,0,1,0,0,0,1\"><vp x=\"" + std::to_string(x) + "\" y=\"" + std::to_string(y) +
               "\" z=\"" + std::to_string(z) + "\"/></o></c>";
    }
    static std::string hull(int size)
    {
        std::string blocks;
        for (int x = 0; x <= size; ++x)
            for (int y = 0; y <= size; ++y)
                for (int z = 0; z <= size; ++z)
                    if (x % size == 0 || y % size == 0 || z % size == 0)
                        blocks += block(x, y, z);
        return blocks;
    }
    void tick(int count)
    {
        for (int i = 0; i < count; ++i)
        {
            const c_vehicle_tick_services services = begin_tick();
            container.queue_body_tick_tasks(services);
            for (const c_vehicle_damage& damage : container.update(services))
                damages.push_back(damage);
            world.tick();
            container.read_back(world.physics);
        }
    }

    c_pseudo_object_table holders;
    c_vehicle_local_container container;
    std::vector<c_vehicle_damage> damages; // of all ticks
};
