#include "game_states/spawning_state.h"

#include <algorithm>
#include <cmath>

#include "audio/audio_environment_manager.h"
#include "characters/character.h"
#include "foundation/clock.h"
#include "game_states/hud/ui_element_text_loading_icon.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/ui.h"
#include "render/scene/renderer.h"
#include "scene/scene.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_images.h"
#include "ui/widgets/ui_style.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

c_game_state_spawning::c_game_state_spawning() = default;

c_game_state_spawning::~c_game_state_spawning() = default;

void c_game_state_spawning::initialise(mm_platform& platform, mm_resource_manager& resources,
                                       c_application_data& application_data, c_scene& world,
                                       c_logic_to_game_queue& logic_to_game)
{
    scene = &world;
    if (g_is_dedicated_server)
        return;
    interface_root = std::make_unique<mm_ui>(platform, resources, application_data);
    mm_ui_draw_context& ui = interface_root->context;
    register_main_ui_images(platform.file_system, ui);
    interface_root->add_child(ui, std::make_unique<c_ui_element_rectangle>(mm_vec2(), ui_size::beyond_screen,
                                                                           e_ui_anchor::centre, ui_color::black));
    interface_root->add_child(ui,
                              std::make_unique<c_ui_element_text_loading_icon>(get_localized_text(e_text::spawning)));
}

void c_game_state_spawning::unload(mm_platform& platform, c_application_data& application_data)
{
    interface_root.reset();
}

void c_game_state_spawning::enter(const c_game_state_context& context)
{
    send_record<c_client_to_server_request_notify_waiting_to_spawn>(context.application_data.network->requests);
    spawn_phase = e_phase::waiting_for_server;
    spawn_countdown = ticks_before_spawn;
    vehicle_wait_ticks = 0;
    held_position.reset();
    scene->environment_audio->set_stopped(true);
}

void c_game_state_spawning::notify_ready_to_spawn()
{
    if (spawn_phase == e_phase::waiting_for_server)
        spawn_phase = e_phase::waiting_for_world;
}

static void start_ground_snaps(const c_scene& scene)
{
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        c_scene_object_character* const character = object->get_character();
        if (character && std::exchange(character->snap_pending, false))
            character->ground_snap_ticks = 3;
    }
}

static bool is_ground_loaded(const c_scene& scene)
{
    const c_pseudo_data_tile* const tile =
        !g_is_server && scene.local_player ? scene.tiles->find_tile_at(scene.local_player->get_position()) : nullptr;
    return (!tile || tile->is_simulating()) && !scene.tiles->is_any_tile_loading();
}

// Returns whether a vehicle on which the player may stand has yet to be built.
static bool is_vehicle_loading(const c_scene& scene)
{
    constexpr double reach = 60; // meters; more than half the length of the largest workbench
    const c_scene_object_character* const character = scene.get_local_character();
    const uint32_t boarded_id = character ? character->network_path.get_next().vehicle_id : 0;
    return !g_is_server && scene.local_player &&
           std::ranges::any_of(scene.local_vehicles->entries,
                               [&](const std::unique_ptr<c_vehicle_local_container_entry>& entry)
                               {
                                   return !entry->is_ready() &&
                                          (entry->vehicle_id == boarded_id ||
                                           vec3d_distance(entry->vehicle->transform.columns[3].xyz,
                                                          scene.local_player->get_position()) < reach);
                               });
}

bool c_game_state_spawning::is_surrounding_loaded()
{
    constexpr uint32_t max_vehicle_wait_ticks = 600; // an unreadable vehicle never comes
    return is_ground_loaded(*scene) && (!is_vehicle_loading(*scene) || ++vehicle_wait_ticks > max_vehicle_wait_ticks);
}

// Returns how far the deck has risen above the soles of a character that doesn't move with it.
static double get_lift(mm_physics_scene& physics, const mm_vec3d& position)
{
    constexpr double reach_up = 2, reach_down = 1; // meters from the soles
    constexpr double headroom = 1.85;              // a character and the roof's thickness
    const double soles = position.y - c_scene_object_character::half_height;
    mm_ring_queue<mm_raycast_hit> hits; // from top to bottom
    physics.raycast_all_solid(
        {{position.x, soles + reach_up, position.z}, {position.x, soles - reach_down, position.z}}, hits);

    // In a cabin, the ray may also hit the roof and the hull. The deck is the nearest one with room to stand.
    double lift = reach_up, above = soles + reach_up + headroom;
    for (const mm_raycast_hit& hit : hits)
    {
        if (hit.object && hit.object->owner && hit.object->owner->kind == e_physics_user::character)
            continue;
        if (above - hit.point.y >= headroom && std::abs(hit.point.y - soles) < std::abs(lift))
            lift = hit.point.y - soles;
        above = hit.point.y;
    }
    return lift < reach_up ? std::max(lift, 0.0) : 0;
}

// Moves the character with the vehicle on which the server has placed it. Returns false if there is none.
static bool follow_vehicle(const c_scene& scene, c_scene_object_character& character)
{
    const c_network_position& place = character.network_path.get_next();
    const c_scene_vehicle* const vehicle =
        place.vehicle_id != 0 ? scene.local_vehicles->find_vehicle(place.vehicle_id) : nullptr;
    if (!vehicle || place.body_index >= vehicle->bodies.size())
        return false;
    const mm_physics_scene_object& body = *vehicle->bodies[place.body_index]->physics_object;
    const mm_vec3d offset = mat4d_transform_vector(body.transform, place.position);
    const mm_vec3 velocity = body.get_point_velocity(vec3_init_from_vec3d(offset));
    mm_vec3d position = body.transform.columns[3].xyz + offset;
    if (scene.physics->is_step_pending()) // the body's transform is from before the step
        position += vec3d_init_from_vec3(velocity / ticks_per_second);
    character.set_position(*scene.physics, position);
    character.set_velocity(*scene.physics, velocity);
    return true;
}

// Keeps the local player's character from falling while what it stands on is being loaded. Follows teleports.
void c_game_state_spawning::hold_character()
{
    constexpr double max_fall = 1; // meters per update
    c_scene_object_character* const character = g_is_server ? nullptr : scene->get_local_character();
    if (!character || character->is_seated() || character->is_on_ladder() || character->is_held())
        return;
    if (follow_vehicle(*scene, *character))
        return held_position.reset();
    const mm_vec3d position = character->get_position();
    if (!held_position || vec3d_distance(*held_position, position) > max_fall)
        held_position = position;
    held_position->y += get_lift(*scene->physics, *held_position);
    character->set_position(*scene->physics, *held_position);
    character->clear_velocity(*scene->physics);
}

void c_game_state_spawning::update(const c_game_state_context& context, c_logic_to_game_queue& logic_to_game)
{
    if (interface_root)
        interface_root->update(get_time_milliseconds());
    if (spawn_phase != e_phase::done)
        hold_character();
    switch (spawn_phase)
    {
    case e_phase::waiting_for_server:
        break;
    case e_phase::waiting_for_world:
        if (spawn_countdown != 0)
            --spawn_countdown;
        if (spawn_countdown == 0 && is_surrounding_loaded())
            spawn_phase = e_phase::placing_characters;
        break;
    case e_phase::placing_characters:
        start_ground_snaps(*scene);
        spawn_phase = e_phase::done;
        break;
    case e_phase::done:
        context.states.requested_index =
            scene->is_local_appearance_ready ? e_game_state::simulation : e_game_state::character_editor;
        break;
    }
}

void c_game_state_spawning::render(const c_game_state_context& context, const c_frame_output& frame)
{
    frame.create_resources();
    bind_frame_target(context.platform, frame.target);
    interface_root->render();
}
