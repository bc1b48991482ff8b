// The game-to-logic events of the creative menu and the developer panel. Most become requests, whose rights the server
// checks. Those that start from the player's head do nothing without a local character.
#include "characters/character_actions.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/archive.h"
#include "foundation/io/state_file.h"
#include "foundation/log.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "game/characters/equipment.h"
#include "game/characters/local_player.h"
#include "game/events/game_to_logic_handlers.h"
#include "game/game_logic.h"
#include "logic/microprocessor/own_programs.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_snapshot.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "scene/contacts/contact_log.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "wildlife/fish/fish_species.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <chrono>

namespace developer
{

template <class request, class... field> static void send(const c_session& session, const field&... fields)
{
    send_record<request>(session.network.requests, fields...);
}

static mm_vec3d get_view_direction(const c_session& session)
{
    return vec3d_init_from_vec3(session.logic.local_player->get_view_direction());
}

// Returns the point at a distance in front of the local character's head.
static std::optional<mm_vec3d> get_point_ahead(const c_session& session, double distance)
{
    const c_scene_object_character* const character = session.scene.get_local_character();
    if (!character)
        return std::nullopt;
    return character->get_head_position() + get_view_direction(session) * distance;
}

// Returns what the camera looks at, or the point 1 km ahead of it.
static mm_vec3d get_aimed_point(const c_session& session)
{
    const mm_vec3d& camera = session.logic.camera_position;
    const mm_vec3d end = camera + get_view_direction(session) * 1000;
    mm_vec3d point;
    mm_physics_scene_object* object = nullptr;
    return session.scene.physics->raycast_closest({camera, end}, point, object) ? point : end;
}

static void spawn_sea_monster(const c_session& session, int32_t kind, float scale)
{
    const std::optional<mm_vec3d> head = get_point_ahead(session, 0);
    const std::optional<mm_vec2i> tile =
        head ? session.scene.tiles->find_ocean_tile_in_range(0, 1000, *head) : std::nullopt;
    if (!tile)
        return;
    const mm_vec3d position = {tile->x * 1000.0 + random_range_f32(-400, 400), -20,
                               tile->y * 1000.0 + random_range_f32(-400, 400)};
    send<c_client_to_server_request_debug_spawn_animal>(session, make_rigid_transform(position, {}), kind, scale);
}

static void upload_vehicle_file(const c_session& session, const mm_string& path, const mm_mat4d& transform)
{
    constexpr uint32_t flags = 1 << c_vehicle_serialize_context::design;
    mm_buffer file;
    c_scene_vehicle vehicle(transform);
    if (!session.platform.file_system.read_user_file(path, file) ||
        !vehicle.read({session.scene.tech_tree.get(), nullptr, flags}, file, e_archive_format::xml))
        return log_line("The vehicle file %s can't be read", path.c_str());
    const mm_string text = vehicle.write_text(flags);
    mm_buffer data;
    compress_buffer({text.c_str(), text.length()}, data);
    mm_network_api& network = session.network;
    if (!network.host_peer)
        return;
    remember_own_programs(vehicle);
    queue_message_client_to_server_request_spawn_vehicle(network.pending_single_messages, transform, "", {}, data, {},
                                                         network.own_peer_id, "Error");
}

constexpr double spawn_distance = 5; // meters
constexpr mm_vec3d drop_height = {0, 10, 0};

} // namespace developer

// ---- Hazards ----

void apply_event(const c_session& session, const c_event_game_to_logic_spawn_rogue_wave&)
{
    const std::optional<mm_vec3d> head = developer::get_point_ahead(session, 0);
    if (!head)
        return;
    const mm_vec3 wind = session.scene.weather->sample(*head).wind_velocity;
    developer::send<c_client_to_server_request_spawn_rogue_wave>(
        session, *head - vec3d_normalized({wind.x, 0, wind.z}) * 4000, 1.0f);
}

// Searches along the view direction for deep water.
void apply_event(const c_session& session, const c_event_game_to_logic_spawn_whirlpool&)
{
    const mm_vec3d direction = developer::get_view_direction(session);
    const mm_vec3d step = vec3d_normalized({direction.x, 0, direction.z}) * 500;
    mm_vec3d point = session.logic.camera_position + direction * 250;
    for (int32_t attempt = 0; attempt < 15; ++attempt, point += step)
    {
        if (session.scene.sea_floor_height_at(point) < -50 || session.scene.ocean->get_wave_factor(point) > 0.275f)
            return developer::send<c_client_to_server_request_spawn_whirlpool>(session, point, 1.0f);
    }
}

void apply_event(const c_session& session, const c_event_game_to_logic_spawn_tornado&)
{
    developer::send<c_client_to_server_request_spawn_tornado>(session, developer::get_aimed_point(session));
}

void apply_event(const c_session& session, const c_event_game_to_logic_spawn_meteor&)
{
    developer::send<c_client_to_server_request_spawn_meteor>(session, developer::get_aimed_point(session), 1.0f);
}

void apply_event(const c_session& session, const c_event_game_to_logic_spawn_volcanic_eruption&)
{
    developer::send<c_client_to_server_request_spawn_volcanic_eruption>(session, session.logic.camera_position);
}

void apply_event(const c_session& session, const c_event_game_to_logic_spawn_megalodon&)
{
    developer::spawn_sea_monster(session, /*kind*/ 0, /*scale*/ 11);
}

void apply_event(const c_session& session, const c_event_game_to_logic_spawn_kraken&)
{
    developer::spawn_sea_monster(session, /*kind*/ 4, /*scale*/ 1);
}

void apply_event(const c_session& session, const c_event_game_to_logic_spawn_emp&)
{
    if (const std::optional<mm_vec3d> head = developer::get_point_ahead(session, 0))
        developer::send<c_client_to_server_request_spawn_emp>(session, *head, 1200u, 100.0f, 200.0f);
}

void apply_event(const c_session& session, const c_event_game_to_logic_clear_radiation&)
{
    session.scene.env_data->fallout_spots.clear();
    developer::send<c_client_to_server_request_clear_radiation>(session);
}

// ---- Spawning ----

void apply_event(const c_session& session, const c_event_game_to_logic_debug_spawn_vehicle& event)
{
    constexpr int32_t source_user_folder = 1;
    const c_scene_object_character* const character = session.scene.get_local_character();
    if (!character)
        return;
    const mm_mat4d transform = make_rigid_transform(
        character->get_head_position() + mat4d_transform_vector(character->get_heading_frame(), {0, 5, 10}), {});
    if (event.source == source_user_folder)
        developer::upload_vehicle_file(session, event.name, transform);
    else
        developer::send<c_client_to_server_request_debug_spawn_vehicle>(session, transform, event.name);
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_spawn_character& event)
{
    using namespace std::chrono;
    const auto color_seed =
        static_cast<int32_t>(duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
    if (const std::optional<mm_vec3d> point = developer::get_point_ahead(session, developer::spawn_distance))
        developer::send<c_client_to_server_request_debug_spawn_character>(
            session, make_rigid_transform(*point, {}), mm_vec2(), event.value_1, color_seed, event.flag, event.value_2);
}

// No request exists for this, and an object made on a client would take an id that the server hands out later.
void apply_event(const c_session& session, const c_event_game_to_logic_debug_spawn_dynamic_object& event)
{
    const std::optional<mm_vec3d> point = developer::get_point_ahead(session, developer::spawn_distance);
    if (!g_is_server)
        return log_once("Only the host can spawn objects");
    if (!point)
        return;
    mm_mat4d transform = make_rigid_transform(*point, {});
    mat4d_set_rotation_y(transform, event.angle);
    session.scene.dynamics->spawn_object(transform, static_cast<e_dynamic_object_type>(event.kind));
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_spawn_animal& event)
{
    if (const std::optional<mm_vec3d> point = developer::get_point_ahead(session, developer::spawn_distance))
        developer::send<c_client_to_server_request_debug_spawn_animal>(
            session, make_rigid_transform(*point + developer::drop_height, {}), event.kind, event.size);
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_spawn_creature& event)
{
    const mm_vec3d offset = vec3d_init_from_vec3(event.offset) + mm_vec3d{0, 5, 0};
    if (const std::optional<mm_vec3d> point = developer::get_point_ahead(session, developer::spawn_distance))
        developer::send<c_client_to_server_request_spawn_creature>(session, make_rigid_transform(*point + offset, {}),
                                                                   event.kind, event.scale);
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_spawn_fish&)
{
    if (const std::optional<mm_vec3d> point = developer::get_point_ahead(session, developer::spawn_distance))
        developer::send<c_client_to_server_request_spawn_fish>(session, mm_rand() % fish_species_count,
                                                               *point + developer::drop_height, mm_vec3{0, 0, 1}, 1.0f);
}

// ---- The player and the world ----

void apply_event(const c_session& session, const c_event_game_to_logic_unlock_islands&)
{
    get_game_mode_settings().unlock_all_islands = true;
    developer::send<c_client_to_server_request_purchase_islands_all>(session);
}

void apply_event(const c_session& session, const c_event_game_to_logic_give_equipment& event)
{
    c_pseudo_object* const record = session.scene.local_player;
    if (!record || event.item < 0 || event.item >= c_item_data::item_count)
        return;
    const uint32_t slot = record->inventory.get_active_slot_index();
    const c_item_data item = {.item = event.item, .oxygen = event.oxygen, .uses = event.uses};
    apply_item_state(session, *record, slot, item);
    show_inventory(session, *record);
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_toggle_flying& event)
{
    if (!event.flying) // the player lands where the free camera is
        developer::send<c_client_to_server_request_teleport>(session, session.logic.camera_position);
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_set_vehicle_render_mode& event)
{
    session.logic.local_player->vehicle_render_mode = event.mode;
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_physics_snapshot&)
{
    constexpr const char* path = "physics_snapshot.bullet";
    const bool is_written =
        session.platform.file_system.write_user_file(path, take_physics_snapshot(*session.scene.physics));
    log_line(is_written ? "The physics world was written to \"%s\"." : "Cannot write \"%s\".", path);
}

// Damages the vehicle that each character looks at. Only the server's damage reaches the vehicles.
void apply_event(const c_session& session, const c_event_game_to_logic_debug_add_damage_raycast&)
{
    if (!g_is_server)
        return log_once("Only the host can damage vehicles from the developer panel");
    for (const c_pseudo_object* const record : session.scene.dynamics->live_objects)
    {
        const c_scene_object_character* const character = record->get_character();
        if (!character)
            continue;
        const mm_vec3d head = character->get_head_position();
        mm_raycast_hit hit;
        if (!cast_character_ray(*session.scene.physics, *character,
                                {head, head + character->get_look_frame().columns[2].xyz * 200}, hit) ||
            !hit.object || !hit.object->owner || hit.object->owner->kind != e_physics_user::vehicle_body)
            continue;
        session.scene.contacts->add_vehicle_damage(
            {.vehicle_id = hit.object->owner->id,
             .body_index = hit.object->owner->index,
             .radius = 0.5f,
             .amount = 1000,
             .position = vec3_init_from_vec3d(mat4d_inverse_transform_point(hit.object->transform, hit.point))});
    }
}
