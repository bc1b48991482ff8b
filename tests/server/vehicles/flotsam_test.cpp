// The example boats run over crates that drift in their way, and leave them astern.
#include "characters/character.h"
#include "server/world/world_session.h"
#include "support/sample_file.h"
#include "vehicle/components/crew/seat.h"

using flotsam_slow = world_session;

TEST_F(flotsam_slow, crates_do_not_stop_boats)
{
    int held_count = 0;
    for (const char* const name : {"speedboat", "fishing_boat"})
        for (const double offset : {-0.8, -0.3, -0.1, 0.0, 0.1, 0.3, 0.8}) // in meters, to the right
        {
            teleport_player(sea + mm_vec3d{20, 0, 0});
            const uint32_t id = place_vehicle(placed_at(sea + mm_vec3d{0, -0.4, 0}), read_example_vehicle(name));
            wait_for_vehicle(id);
            c_scene_vehicle_component_seat* helm = nullptr;
            find_vehicle(scene, id)->for_each_dynamic_component(
                [&](auto& component)
                {
                    auto* const seat = dynamic_cast<c_scene_vehicle_component_seat*>(&component);
                    if (seat && seat->has_controls())
                        helm = seat;
                });
            ASSERT_TRUE(helm);
            c_pseudo_object record{7000, {}, e_dynamic_object_type::character};
            c_scene_object_character driver{record, {}, e_char_type::player};
            driver.peer_id = 3;
            driver.input.buttons = uint64_t{1} << character_button_up;
            helm->character = &driver;
            run(600);
            const mm_mat4d& hull = get_body(id).transform;
            const mm_mat4d place = placed_at(mat4d_transform_point(hull, {offset, 0, 30}));
            const c_pseudo_object& crate = *objects.spawn_object(place, e_dynamic_object_type::loot);
            if (!run_until([&] { return mat4d_inverse_transform_point(hull, crate.get_position()).z < -12; }, 1200))
                ++held_count;
            helm->character = nullptr;
            c_script_operators& operators = server.application.simulation->game_logic.script_operators;
            operators.despawn_object(crate.id, true);
            operators.despawn_vehicle(*server.network, id, true);
            run(60);
        }
    EXPECT_LE(held_count, 1) << "of 14"; // One can stay in balance on the stem.
}
