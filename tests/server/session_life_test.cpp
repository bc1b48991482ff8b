// A session's lifetime: what enter sets up, which events the states post, and what leave preserves.
#include "audio/audio_environment_manager.h"
#include "audio/audio_positional_manager.h"
#include "audio/music_state.h"
#include "audio/sound_bank.h"
#include "foundation/math/random.h"
#include "foundation/threads/task_thread.h"
#include "foundation/threads/thread_task.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "network/requests/world_requests.h"
#include "render/base/resources/deferred_resources.h"
#include "render/base/resources/resource_manager.h"
#include "scene/events/game_to_logic_events.h"
#include "serialisation/game_data.h"
#include "server/lone_session.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

#include <ctime>
#include <thread>

namespace
{

class session_life : public lone_session
{
protected:
    session_life() { application.use_update_thread = false; }

    // Also lets the logic handle the resulting events.
    void switch_to(e_game_state state)
    {
        application.game_states->requested_index = state;
        tick();
        for (std::unique_ptr<c_event_game_to_logic> event; application.game_to_logic_queue.pop(event);)
            logic().handle_game_to_logic_event(*application.session, *event);
    }
};

// A task that blocks the tasks queued behind it.
struct slow_task final : mm_thread_task
{
    ~slow_task() override { wait_until_unused(); }
    void run() override { std::this_thread::sleep_for(std::chrono::milliseconds(100)); }
};

std::vector<int32_t> draw_random_numbers(uint32_t count)
{
    std::vector<int32_t> numbers(count);
    std::ranges::generate(numbers, mm_rand);
    return numbers;
}

bool is_empty(const mm_resource_list& list)
{
    return !list.find([](const mm_resource&) { return true; });
}

} // namespace

TEST_F(session_life, seeds_random_numbers_from_the_start_time)
{
    mm_srand(1);
    const std::time_t before = std::time(nullptr);
    enter();
    const std::time_t after = std::time(nullptr);
    const std::vector<int32_t> next = draw_random_numbers(4);
    bool is_found = false;
    for (std::time_t second = before; second <= after; ++second)
    {
        mm_srand(static_cast<uint32_t>(second));
        const std::vector<int32_t> sequence = draw_random_numbers(1'000'000);
        is_found |= !std::ranges::search(sequence, next).empty();
    }
    EXPECT_TRUE(is_found);
}

TEST_F(session_life, loads_local_microcontrollers_and_door_sounds)
{
    ASSERT_TRUE(files.write_user_text_file("data/microprocessors/pump.xml", "<microprocessor name=\"Bilge\"/>"));
    enter();
    ASSERT_EQ(scene.microprocessors->entries.size(), 1u);
    EXPECT_EQ(scene.microprocessors->entries[0]->definition.name, "Bilge");

    const mm_ring_queue<mm_string>& sounds = scene.sound_bank->names;
    ASSERT_EQ(sounds.size(), 498u + 2);
    EXPECT_EQ(sounds[498], application.door_open_sound_a);
    EXPECT_EQ(sounds[499], application.door_open_sound_b);
}

TEST_F(session_life, adds_the_starting_bonus_to_what_the_settings_give)
{
    get_difficulty_settings().starting_currency = 500;
    get_game_mode_settings().unlock_all_components = false;
    application_data.has_starting_bonus = true;
    enter();
    EXPECT_EQ(scene.game_data->currency, 1'000'500);
    EXPECT_EQ(scene.game_data->research_points, c_game_data().research_points + 1000);
    for (const c_vehicle_component_definition* definition : scene.tech_tree->definitions)
        EXPECT_TRUE(definition->unlocked || definition->flags & component_flag_is_second_half) << definition->name;
}

TEST_F(session_life, mutes_the_world_outside_the_simulation_state)
{
    application_data.settings.volumes = {0.5f, 0.25f, 0.75f, 0.125f, 1};
    enter();
    const c_audio_environment_manager& surroundings = *scene.environment_audio;
    const auto expect_heard = [&](bool is_heard)
    {
        for (const c_ambient_sound_player* player : {&surroundings.wind, &surroundings.rain, &surroundings.ocean})
            EXPECT_EQ(std::pair(player->is_stopped, player->volume), std::pair(!is_heard, is_heard ? 0.75f : 0));
        EXPECT_EQ(scene.positional_audio->scale, is_heard ? 0.25f : 0);
        EXPECT_EQ(scene.music_state.scale, 0.0625f) << "music plays in every state";
    };
    switch_to(e_game_state::spawning);
    expect_heard(false);
    switch_to(e_game_state::character_editor);
    expect_heard(false);
    switch_to(e_game_state::simulation);
    expect_heard(true);

    leave();
    EXPECT_TRUE(scene.environment_audio->rain.is_stopped);
    scene.start_session(files, application_data);
    EXPECT_FALSE(scene.environment_audio->rain.is_stopped);
}

TEST_F(session_life, returning_from_an_editor_saves_and_requests_the_time)
{
    const struct
    {
        e_game_state left;
        bool no_save_on_return, saves;
        uint32_t questions;
    } cases[] = {{e_game_state::spawning, false, false, 0},
                 {e_game_state::vehicle_editor, false, true, 1},
                 {e_game_state::character_editor, false, true, 1},
                 {e_game_state::mission_editor, true, false, 1}};
    enter();
    for (const auto& way : cases)
    {
        application_data.no_save_on_return = way.no_save_on_return;
        logic().saver.save_requested = false;
        switch_to(way.left);
        switch_to(e_game_state::simulation);
        EXPECT_EQ(logic().saver.save_requested, way.saves);
        uint32_t questions = 0;
        for (std::unique_ptr<c_client_to_server_request> request; network->requests.pop(request);)
            questions += request->type_id == network_record_id<c_client_to_server_request_update_time_of_day>;
        EXPECT_EQ(questions, way.questions);
    }
}

// The files of unloaded vehicles exist only in the working folder, which is deleted with the session.
TEST_F(session_life, lets_a_running_save_copy_all_files_before_it_ends)
{
    enter();
    ASSERT_TRUE(files.write_user_text_file("working_server/vehicles/1_state.xml", "<far_away/>"));
    slow_task ahead_of_it;
    scene.streaming_thread->push_task(&ahead_of_it);
    logic().start_save(files, "");
    leave();
    logic().wait_for_save();
    EXPECT_TRUE(files.user_file_exists("saves/autosave_server/vehicles/1_state.xml"));
    EXPECT_FALSE(files.user_file_exists("working_server/scene.xml"));
}

TEST_F(session_life, logic_and_states_share_meshes)
{
    mm_shared_ptr<c_resource_mesh> of_the_logic, of_a_state;
    application.deferred_resources->acquire_mesh(files, "meshes/crate.mesh", of_the_logic);
    application.render_deferred_resources->acquire_mesh(files, "meshes/crate.mesh", of_a_state);
    EXPECT_EQ(of_the_logic, of_a_state);
}

TEST_F(session_life, stop_releases_graphics_resources)
{
    g_is_dedicated_server = false;
    enter();
    mm_resource_manager& resources = *application.resource_manager;
    c_resource_handle<c_resource_object_geometry> of_a_state;
    application.render_deferred_resources->create_geometry(of_a_state);
    application.render_deferred_resources->flush(resources);
    application.render_deferred_resources->destroy_object(of_a_state);
    leave();
    ASSERT_FALSE(is_empty(resources.geometries));
    application.stop();
    EXPECT_TRUE(is_empty(resources.targets));
    EXPECT_TRUE(is_empty(resources.geometries));
}

TEST_F(session_life, dedicated_server_hosts_again_after_leave)
{
    application.dedicated_server = true;
    enter();
    leave();
    EXPECT_TRUE(g_is_server && !g_is_dedicated_server);
    EXPECT_TRUE(network->host && network->session_active);
    EXPECT_EQ(network->local_player, network->find_peer(0));
    EXPECT_EQ(network->peers.size(), 1u);
}
