#include "serialisation/player_settings.h"

#include "platform/application_data.h"
#include "platform/input/input_action.h"
#include "platform/input/key_codes.h"
#include "serialisation/characters/character_visual_data.h"
#include "support/captured_log.h"
#include "support/process_state.h"

struct player_settings : testing::Test
{
    ~player_settings() override { get_input_action_table() = bindings_before; }

    // What the next process reads.
    std::unique_ptr<c_application_data> restart()
    {
        get_input_action_table() = mm_input_action_table();
        auto data =
            std::make_unique<c_application_data>(nullptr, connect_target, std::make_shared<c_character_visual_data>());
        load_player_settings(files, *data);
        return data;
    }

    const test_folder folder;
    const scoped_process_state process{e_test_role::client, &folder};
    const mm_input_action_table bindings_before = get_input_action_table();
    mm_file_system files;
    uint64_t connect_target = 0;
};

TEST_F(player_settings, survive_a_restart)
{
    const std::unique_ptr<c_application_data> data = restart();
    data->settings.volumes[volume_music] = 0.25f;
    data->settings.show_clock = false;
    data->settings.character_looks->hair_mesh = e_hair_mesh{3};
    data->settings.editor_options.slot_names[9] = "radar";
    data->settings.editor_options.custom_colors.push_back({1, 2, 3, 255});
    data->graphics.flags = graphics_flag_bloom;
    data->graphics.shadow_quality = e_graphics_quality::disabled;
    data->physics_rate = 120;
    data->vehicle_backup_slot = 7;
    data->map_marks = {42, 3u, mm_vec3d{-1500.5, 0, 20}};
    get_input_action_table().actions[action_up].key = key_a;
    get_input_action_table().actions[action_left].key = no_key;
    ASSERT_TRUE(save_player_settings(files, *data));

    const std::unique_ptr<c_application_data> next = restart();
    EXPECT_EQ(next->settings.volumes, data->settings.volumes);
    EXPECT_FALSE(next->settings.show_clock);
    EXPECT_EQ(next->settings.character_looks->hair_mesh, e_hair_mesh{3});
    EXPECT_EQ(next->settings.editor_options.slot_names[9], "radar");
    ASSERT_EQ(next->settings.editor_options.custom_colors.size(), 1u);
    EXPECT_EQ(next->settings.editor_options.custom_colors[0], (mm_color8{1, 2, 3, 255}));
    EXPECT_EQ(next->graphics.flags, graphics_flag_bloom);
    EXPECT_EQ(next->graphics.shadow_quality, e_graphics_quality::disabled);
    EXPECT_EQ(next->physics_rate, 120);
    EXPECT_EQ(next->vehicle_backup_slot, 7u);
    EXPECT_EQ(next->map_marks.world_seed, 42u);
    EXPECT_EQ(next->map_marks.mission, 3u);
    EXPECT_EQ(next->map_marks.waypoint, (mm_vec3d{-1500.5, 0, 20}));
    EXPECT_EQ(get_input_action_table().actions[action_up].key, key_a);
    EXPECT_EQ(get_input_action_table().actions[action_left].key, no_key);
    EXPECT_EQ(get_input_action_table().actions[action_down].key, mm_input_action_table().actions[action_down].key);
}

TEST_F(player_settings, keep_the_map_marks_of_the_latest_worlds)
{
    constexpr uint32_t world_count = c_application_data::max_earlier_map_marks + 2;
    std::unique_ptr<c_application_data> data = restart();
    const auto get_waypoint = [](uint32_t seed) { return mm_vec3d{1.0 * seed, 0, 0}; };
    for (uint32_t seed = 1; seed <= world_count; ++seed)
    {
        data->select_map_marks(seed);
        EXPECT_FALSE(data->map_marks.waypoint);
        data->map_marks.waypoint = get_waypoint(seed);
        data->select_map_marks(1000 + seed); // where the player marks nothing
        ASSERT_TRUE(save_player_settings(files, *data));
        data = restart();
    }
    for (uint32_t seed = world_count; seed > 2; --seed)
    {
        data->select_map_marks(seed);
        EXPECT_EQ(data->map_marks.waypoint, get_waypoint(seed));
    }
    data->select_map_marks(1);
    EXPECT_FALSE(data->map_marks.waypoint);
}

TEST_F(player_settings, unusable_values_are_replaced)
{
    ASSERT_TRUE(files.write_user_text_file(
        player_settings_file,
        R"(<settings><player volume_music="9" mouse_sensitivity="nan" fov_first_person="4000000000" tooltip_detail="7"/>)"
        R"(<graphics shadow_quality="-5" view_distance="0" resolution_width="4000000000" color_palette="99"/>)"
        R"(<session physics_rate="1e9" fish_spawn_rate="4000000000"/>)"
        R"(<bindings><binding action="action_up" key="-7" pad_button="5000"/><binding action="unknown" key="3"/></bindings>)"
        R"(</settings>)"));
    const std::unique_ptr<c_application_data> data = restart();
    EXPECT_EQ(data->settings.volumes[volume_music], 1);
    EXPECT_EQ(data->settings.mouse_sensitivity, c_user_settings().mouse_sensitivity);
    EXPECT_EQ(data->settings.fov_first_person, 110u);
    EXPECT_EQ(data->settings.tooltip_detail, 1u);
    EXPECT_EQ(data->graphics.shadow_quality, e_graphics_quality::high);
    EXPECT_EQ(data->graphics.view_distance, 4000u);
    EXPECT_EQ(data->graphics.resolution_width, 16384u);
    EXPECT_EQ(data->graphics.color_palette, 0u);
    EXPECT_EQ(data->physics_rate, 0);
    EXPECT_EQ(data->fish_spawn_rate, 3u);
    EXPECT_EQ(get_input_action_table().actions[action_up].key, no_key);
    EXPECT_EQ(get_input_action_table().actions[action_up].pad_button, no_pad_button);
}

TEST_F(player_settings, an_unreadable_file_is_kept)
{
    ASSERT_TRUE(files.write_user_text_file(player_settings_file, "<settings><player"));
    const captured_log log;
    const std::unique_ptr<c_application_data> data = restart();
    EXPECT_EQ(data->graphics.view_distance, 8000u);
    EXPECT_NE(log.text().find("renamed"), std::string::npos);
    EXPECT_FALSE(files.user_file_exists(player_settings_file));
    EXPECT_TRUE(files.user_file_exists(mm_string(player_settings_file) + ".unreadable"));
}
