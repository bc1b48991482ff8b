// Writes single-body vehicles to the working folder for a world to load.
#pragma once

#include <string>

#include "foundation/io/file_system.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "support/run_until.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

inline std::string block_at(int x, int y, int z)
{
    return R"(<c><o r="1,0,0,0,1,0,0,0,1"><vp x=")" + std::to_string(x) + R"(" y=")" + std::to_string(y) + R"(" z=")" +
           std::to_string(z) + R"("/></o></c>)";
}

inline c_vehicle_record& store_vehicle(c_scene& scene, mm_file_system& files, const mm_vec3d& position,
                                       const std::string& components)
{
    mm_mat4d transform;
    transform.columns[3].xyz = position;
    c_vehicle_record& record = scene.vehicles->add_record(transform);
    const std::string text = R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)" + components +
                             "</components></body></bodies></vehicle>";
    EXPECT_TRUE(files.write_user_text_file_bin(get_vehicle_file_path(record.id), mm_string(text)));
    return record;
}

// Runs at least one streaming search and waits until every vehicle that it found has loaded.
inline void stream_world(c_scene& scene, mm_file_system& files, mm_network_api& network)
{
    const auto is_loading = [](const auto& entry) { return entry->state != e_vehicle_entry_state::ready; };
    const auto& entries = scene.local_vehicles->entries;
    const auto update = [&] { scene.range_table->update(scene, files, network); };
    for (int i = 0; i < 61; ++i)
        update();
    EXPECT_TRUE(poll_until([&] { return std::none_of(entries.begin(), entries.end(), is_loading); }, update));
    scene.local_vehicles->jobs.finish_all();
}
