#include "server/application/application_state_game.h"

#include <ctime>

#include "audio/audio_environment_manager.h"
#include "audio/sound_bank.h"
#include "foundation/clock.h"
#include "foundation/math/random.h"
#include "game_states/game_state_set.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "game_states/simulation_state.h"
#include "game_states/spawning_state.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "platform/text/localization.h"
#include "render/base/resources/deferred_resources.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/ui/ui.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "server/application/update_thread.h"

c_application_state_game::c_application_state_game()
    : resource_manager(std::make_unique<mm_resource_manager>()),
      render_deferred_resources(std::make_unique<c_resource_manager_deferred>()),
      deferred_resources(std::make_unique<c_resource_manager_deferred>()),
      scene(std::make_unique<c_scene>()),
      game_states(std::make_unique<c_game_state_set>()),
      get_time_ms(get_time_milliseconds),
      is_ticket_valid([](std::span<const uint8_t> ticket, uint64_t account)
                      { return get_p2p_service().BeginAuthSession(ticket, account) == 0; })
{
    render_deferred_resources->share_meshes(*deferred_resources);
    auth_ticket_response.open<&c_application_state_game::on_callback_validate_auth_ticket_response>(
        get_p2p_service(), e_p2p_event::auth_ticket_response, *this);
}

c_application_state_game::~c_application_state_game() = default;

void c_application_state_game::enter(mm_platform& platform, c_application_data& application_data)
{
    fill_localization_table(platform.file_system);
    mm_srand(static_cast<uint32_t>(std::time(nullptr)));
    const c_session session = {*this, platform, application_data, *application_data.network};
    update_thread = std::make_unique<class update_thread>(session);
    application_data.state_flags = {true, get_game_mode_settings().infinite_money, false, g_is_dedicated_server};
    scene->start_session(platform.file_system, application_data);
    if (!g_is_dedicated_server)
        scene->create_resources(platform.file_system, *deferred_resources);

    auto simulation_state = std::make_unique<c_game_state_simulation>(*scene);
    auto spawning_state = std::make_unique<c_game_state_spawning>();
    simulation = simulation_state.get();
    spawning = spawning_state.get();
    const auto add = [this](e_game_state place, std::unique_ptr<c_game_state> state)
    { game_states->states[static_cast<uint32_t>(place)] = std::move(state); };
    add(e_game_state::simulation, std::move(simulation_state));
    add(e_game_state::spawning, std::move(spawning_state));
    game_states->initialise(platform, *resource_manager, application_data, *scene, logic_to_game_queue);
    post_game_to_logic_set_audio_volumes(application_data);
    game_states->request_spawning_state();
    door_open_sound_a = scene->sound_bank->intern_sound_name("audio/fx2/tidewright_door_open_03.ogg");
    door_open_sound_b = scene->sound_bank->intern_sound_name("audio/fx2/tidewright_door_open_02.ogg");
    deferred_resources->flush(*resource_manager);
    if (!g_is_dedicated_server)
        create_interface(session);
}

void c_application_state_game::leave(mm_platform& platform, c_application_data& application_data)
{
    stop_update_thread();
    scene->environment_audio->set_stopped(true);
    const c_game_state_context context = {platform, application_data, *game_states, game_to_logic_queue};
    if (game_states->current)
        game_states->current->leave(context);
    game_states->current = nullptr;
    for (const std::unique_ptr<c_game_state>& state : game_states->states)
    {
        if (state)
            state->unload(platform, application_data);
    }
    scene->clear_session();
    release_interface();
    c_content_pack_mask content;
    content.set_from_flags();
    mm_network_api& network = *application_data.network;
    network.end_session(content.mask);
    if (!dedicated_server)
        return;
    g_is_server = true;
    network.reset_host();
    network.start_session(content.mask);
}

void c_application_state_game::stop()
{
    stop_update_thread();
    flush_deferred_resources();
}

void c_application_state_game::flush_deferred_resources()
{
    deferred_resources->flush(*resource_manager);
    render_deferred_resources->flush(*resource_manager);
}

void c_application_state_game::tick(mm_platform& platform, c_application_data& application_data)
{
    application_data.update_http_tasks(platform);
    application_data.is_exit_requested |= application_data.join_requested || application_data.is_disconnected;
    const c_session session = {*this, platform, application_data, *application_data.network};
    const c_game_state_context context = {platform, application_data, *game_states, game_to_logic_queue};
    if (!update_thread_running())
    {
        logic_step(session);
        if (game_states->current)
            game_states->current->main_thread_update(context);
    }
    if (ui)
        update_interface(session, get_time_milliseconds());
    apply_logic_to_game_events(application_data);
    control_update_thread();
    switch_game_state(context);
    render_deferred_resources->discard(*resource_manager);
}

void c_application_state_game::apply_logic_to_game_events(const c_application_data& application_data)
{
    for (std::unique_ptr<c_event_logic_to_game> event; logic_to_game_queue.pop(event);)
    {
        if (on_logic_to_game_event)
            on_logic_to_game_event(*event);
        simulation->apply_logic_to_game_event(*event);
        if (std::holds_alternative<c_event_logic_to_game_chat_message>(event->payload))
            wake_chat(application_data);
    }
}

void c_application_state_game::switch_game_state(const c_game_state_context& context)
{
    if (game_states->requested_index == game_states->current_index)
        return;
    stop_update_thread();
    const e_game_state requested = game_states->requested_index; // its last step may have asked for yet another
    if (game_states->current)
        game_states->current->leave(context);
    game_states->current = game_states->states[static_cast<uint32_t>(requested)].get();
    if (game_states->current)
        game_states->current->enter(context);
    game_states->current_index = requested;
    if (pause_menu && is_editor(requested) && pause_menu->get_state() != e_pause_menu_state::main_page)
        pause_menu->chat_fade_timer = 0;
    post_game_to_logic_set_audio_volumes(context.application_data);
    context.application_data.state_flags.in_vehicle_editor = requested == e_game_state::vehicle_editor;
    if (requested == e_game_state::simulation && use_update_thread)
        start_update_thread();
}

// The world is heard only in the state that shows it.
void c_application_state_game::post_game_to_logic_set_audio_volumes(const c_application_data& application_data)
{
    c_event_game_to_logic_set_audio_volumes event;
    std::ranges::copy(application_data.settings.volumes, event.volumes);
    if (game_states->current_index != e_game_state::simulation)
        event.volumes[volume_sounds] = event.volumes[volume_environment] = 0;
    post_event(game_to_logic_queue, event);
}

void c_application_state_game::post_game_to_logic_save_scene()
{
    post_event(game_to_logic_queue, c_event_game_to_logic_save_scene{});
}
