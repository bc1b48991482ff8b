// Measures the CPU time of building a client's draw lists with 50 boats and 20 cars around its player. Run it from the
// project's folder.
#include <algorithm>
#include <cstdio>
#include <numeric>

#include "characters/character.h"
#include "cpu_time.h"
#include "render/base/resources/deferred_resources.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/draw_lists/world_draw_lists.h"
#include "support/sample_file.h"
#include "support/simulated/simulated_session.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{
constexpr int boat_count = 50, car_count = 20, frame_count = 300;
constexpr double max_mean_ms = 4;

[[nodiscard]] bool add_vehicle(simulated_machine& server, const std::string& sample, const mm_vec3d& position)
{
    mm_mat4d transform;
    mat4d_get_translation(transform) = position;
    const c_vehicle_record& record = server.application.scene->vehicles->add_record(transform);
    return server.platform.file_system.write_user_text_file_bin(get_vehicle_file_path(record.id),
                                                                mm_string(read_example_vehicle(sample)));
}
} // namespace

int main()
{
    simulated_session session;
    simulated_machine& client = session.start_client(2);
    c_scene& scene = *client.application.scene;
    while (!scene.get_local_character())
        session.run(1);
    const mm_vec3d harbor = scene.local_player->get_position();
    bool is_stored = true;
    for (int i = 0; i < boat_count; ++i)
        is_stored &=
            add_vehicle(session.server, "speedboat", harbor + mm_vec3d{i % 10 * 15.0 - 70, 0, i / 10 * 15.0 + 10});
    for (int i = 0; i < car_count; ++i)
        is_stored &= add_vehicle(session.server, "car", harbor + mm_vec3d{i * 9.0 - 90, 0, -15});
    const auto has_all = [&]
    {
        return std::ranges::count_if(scene.local_vehicles->entries,
                                     [](const auto& entry) { return entry->is_ready(); }) >= boat_count + car_count;
    };
    if (!is_stored || !session.run_until(has_all, 20000))
        return std::printf("The client didn't get all vehicles\n"), 1;

    std::vector<double> times;
    size_t items = 0;
    for (int i = 0; i < frame_count; ++i)
    {
        session.run(1);
        c_draw_list_set set;
        set.flags = render_flag_world_view | render_flag_draw_vehicles;
        const double start = get_cpu_ms();
        build_world_draw_lists(*client.application.deferred_resources, scene,
                               {.position = scene.local_player->get_position()}, {}, set,
                               *client.application.render_resources);
        times.push_back(get_cpu_ms() - start);
        items = set.opaque_items.size() + set.opaque_items_late.size();
    }
    const double mean = std::accumulate(times.begin(), times.end(), 0.0) / frame_count;
    std::printf("draw lists with %zu opaque items: mean %.3f ms, worst %.3f ms of CPU time; the mean may be %g ms%s\n",
                items, mean, *std::ranges::max_element(times), max_mean_ms, mean <= max_mean_ms ? "" : "  TOO MUCH");
    return mean <= max_mean_ms ? 0 : 1;
}
