#include "game/characters/local_player.h"

#include "characters/character_actions.h"
#include "environment/ocean/scene_ocean.h"
#include "foundation/math/values.h"
#include "game/characters/attachments.h"
#include "game/characters/survival.h"
#include "game/game_logic.h"
#include "game/interaction/interaction_rules.h"
#include "game/interaction/interaction_state.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/input/input_action.h"
#include "platform/local_player_rights.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/couplings/handle.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/projectiles.h"

c_character_context::c_character_context(c_game_logic& game_logic, mm_network_api& network_api,
                                         c_logic_to_game_queue& queue, mm_platform& platform,
                                         const c_application_data& application)
    : logic(game_logic),
      scene(game_logic.scene),
      physics(*scene.physics),
      network(network_api),
      logic_to_game(queue),
      files(platform.file_system),
      application_data(application),
      local_player(*game_logic.local_player)
{
}

c_character_context::c_character_context(const c_session& session)
    : c_character_context(session.logic, session.network, session.logic_to_game, session.platform,
                          session.application_data)
{
}

// ---- Fade ----

static void post_fade(c_logic_to_game_queue& logic_to_game, float opacity)
{
    post_event(logic_to_game,
               c_event_logic_to_game_set_fade{{0, 0, 0, static_cast<uint8_t>(clamped(opacity, 0.0f, 1.0f) * 255)}});
}

void c_local_player::start_fade(c_logic_to_game_queue& logic_to_game, uint32_t ticks, float from, float to)
{
    fade_active = true;
    fade_elapsed = 0;
    fade_duration = max(ticks, 1u);
    fade_from = from;
    fade_to = to;
    post_fade(logic_to_game, from);
}

void c_local_player::update_fade(c_logic_to_game_queue& logic_to_game)
{
    if (!fade_active)
        return;
    fade_active = ++fade_elapsed < fade_duration;
    post_fade(logic_to_game,
              lerp(fade_from, fade_to, static_cast<float>(fade_elapsed) / static_cast<float>(fade_duration)));
}

void c_local_player::end_blackout(c_logic_to_game_queue& logic_to_game, int32_t ticks_left)
{
    if (ticks_left <= blackout_ticks)
        start_fade(logic_to_game, 120, 1 - static_cast<float>(ticks_left) / blackout_ticks, 0);
}

// ---- Sleep and death ----

void set_local_sleeping(const c_character_context& context, bool sleeping)
{
    if (std::exchange(context.local_player.in_bed, sleeping) == sleeping)
        return;
    post_event(context.logic_to_game, c_event_logic_to_game_set_is_in_bed{sleeping});
    post_event(context.logic_to_game, c_event_logic_to_game_analytics_progress{sleeping});
    if (sleeping)
        return;
    context.local_player.view.is_cinematic_camera = false;
    send_record<c_client_to_server_request_set_sleep>(context.network.requests, false);
}

void set_local_death_screen(const c_character_context& context, c_scene_object_character& character, bool shown)
{
    constexpr int32_t revival_ticks = 301;
    if (std::exchange(context.local_player.is_incapacitated_screen, shown) == shown)
        return;
    character.is_death_screen = shown;
    if (shown && !g_is_dedicated_server)
    {
        character.record->pseudo_incapacitated_ticks = min(character.record->pseudo_incapacitated_ticks, revival_ticks);
        send_character_health(context, character); // the others see how long a revival is possible
        // Only the process that owns the save deletes it: a client's own saves have nothing to do with this world.
        const mm_string& save = context.scene.game_data->rogue_mode_save;
        if (get_difficulty_settings().rogue_mode && g_is_server)
        {
            context.files.delete_user_directory(mm_string("saves/") + get_save_name(save));
            post_event(context.logic_to_game, c_event_logic_to_game_set_resume_save_name{});
        }
    }
    if (shown)
        set_local_sleeping(context, false);
    post_event(context.logic_to_game, c_event_logic_to_game_set_is_death_screen{shown});
}

static void update_incapacitation(const c_character_context& context, c_scene_object_character& character)
{
    constexpr int32_t fade_ticks = c_local_player::blackout_ticks;
    c_local_player& player = context.local_player;
    const c_pseudo_object& record = *character.record;
    const int32_t& ticks = record.pseudo_incapacitated_ticks;
    const bool was_shown = player.is_incapacitated_screen;
    if (record.pseudo_health > 0)
    {
        if (was_shown) // a script or a medical bed has healed the player
            player.end_blackout(context.logic_to_game, ticks);
        return set_local_death_screen(context, character, false);
    }
    set_local_death_screen(context, character, true);

    const int32_t seconds = ticks * get_revival_tick_interval(context.scene, character) / 60;
    post_event(context.logic_to_game, c_event_logic_to_game_set_incapacitated_timer{record.pseudo_damaged, seconds});
    // A violent death may leave less time than the fade takes.
    if (ticks == fade_ticks || (!was_shown && ticks < fade_ticks))
        player.start_fade(context.logic_to_game, static_cast<uint32_t>(ticks), 0, 1);
    else if (player.fade_active && player.fade_to == 1) // It takes as long as the countdown, which may slow down.
        player.fade_elapsed = player.fade_duration - min(static_cast<uint32_t>(ticks), player.fade_duration);
    if (ticks > 0)
        return;
    if (get_difficulty_settings().rogue_mode && !g_is_dedicated_server)
        post_event(context.logic_to_game, c_event_logic_to_game_rogue_mode_end{});
    else if (get_game_mode_settings().respawning && !std::exchange(player.respawn_requested, true))
        send_record<c_client_to_server_request_respawn_player>(context.network.requests);
}

// ---- The tick ----

static c_bomb_placement find_bomb_placement(const c_character_context& context,
                                            const c_scene_object_character& character)
{
    constexpr float reach = 3;
    constexpr int32_t all_but_props = collision::ray_mask & ~collision::loose;

    const c_item_data& held = character.record->inventory.get_active_item();
    if (held.item != c_item_data::inventory_equipment_c4 || held.is_active)
        return {};
    const mm_vec3d head = character.get_head_position();
    mm_ring_queue<mm_raycast_hit> hits;
    context.physics.raycast_all({head, head + vec3d_init_from_vec3(context.local_player.get_view_direction() * reach)},
                                hits, collision::ray_group, all_but_props);
    const auto hit = std::find_if(hits.begin(), hits.end(),
                                  [&](const mm_raycast_hit& candidate)
                                  { return !candidate.object || candidate.object->owner != &character.user_record; });
    if (hit == hits.end())
        return {};

    c_bomb_placement placement = {.is_valid = true};
    mat4d_set_rotation_z_to_direction(placement.world_transform, vec3_normalized(hit->normal));
    placement.world_transform.columns[3].xyz = hit->point;
    placement.transform = placement.world_transform;

    const c_physics_user_record* const owner = hit->object ? hit->object->owner : nullptr;
    mm_mat4d anchor; // the server finds the same one from the ids
    if (owner && (owner->kind == e_physics_user::vehicle_body || owner->kind == e_physics_user::component))
    {
        const c_scene_vehicle* const vehicle = context.scene.local_vehicles->find_vehicle(owner->id);
        if (!vehicle || owner->index >= vehicle->bodies.size())
            return {};
        const c_scene_vehicle_body& body = *vehicle->bodies[owner->index];
        c_scene_vehicle_component_base* const part = propulsion::find_part_owner(*hit->object);
        placement.is_on_component =
            part && part->as_dynamic() && part->as_dynamic()->get_own_physics_object() == hit->object;
        const mm_vec3i voxel = placement.is_on_component
                                   ? part->get_address().voxel
                                   : body.world_to_voxel(hit->point - vec3d_init_from_vec3(hit->normal) * 0.05);
        placement.component = {owner->id, static_cast<int32_t>(body.unique_id), voxel};
        anchor = placement.is_on_component ? hit->object->transform : body.physics_object->transform;
    }
    else if (owner && owner->object_id != 0)
    {
        // The ray may have hit its head or a tentacle, so the body that was hit isn't the anchor.
        const c_scene_object* const holder = context.scene.dynamics->find_live_object(owner->object_id);
        if (!holder)
            return {};
        placement.object_id = static_cast<int32_t>(owner->object_id);
        anchor = holder->transform;
    }
    else
        return placement;
    placement.transform = mat4d_inverse(anchor) * placement.world_transform;
    return placement;
}

// Returns whether the alerts have changed. An engine that starts when its driver sits down has the time to do so.
static bool update_driver_alerts(const c_scene& scene, c_local_player& player,
                                 const c_scene_vehicle_component_seat& seat)
{
    constexpr uint32_t ticks_per_check = 30;
    if (++player.driver_alert_ticks < ticks_per_check)
        return false;
    player.driver_alert_ticks = 0;
    mm_string alerts = compose_driver_alerts(seat);
    const mm_string lines = compose_line_alerts(scene, seat);
    alerts += (alerts.empty() || lines.empty() ? "" : "\n") + lines;
    return std::exchange(player.driver_alerts, alerts) != alerts;
}

// Warns a player aboard once when water comes in. Drivers have their alerts.
static void warn_of_leak(const c_character_context& context, const c_scene_object_character& character)
{
    constexpr uint32_t ticks_per_check = 30;
    constexpr uint32_t quiet_ticks = 3600; // Waves reach some holes and doors only now and then.
    const uint32_t id = character.get_support().vehicle_id;
    const c_scene_vehicle* const vehicle = context.scene.local_vehicles->find_vehicle(id);
    if (!vehicle || context.scene.logic_step_count % ticks_per_check != 0)
        return;
    const mm_string warning = compose_leak_warning(*vehicle);
    if (warning.empty())
        return;
    c_local_player& player = context.local_player;
    const uint32_t now = context.network.network_tick;
    const bool is_known = player.leaking_vehicle_id == id && now - player.leak_tick < quiet_ticks;
    player.leaking_vehicle_id = id;
    player.leak_tick = now;
    if (!is_known && !(character.seat && character.seat->has_controls()))
        post_event(context.logic_to_game, c_event_logic_to_game_notification{get_localized_text(e_text::warning),
                                                                             warning, notification_warning});
}

void update_local_player(const c_character_context& context)
{
    constexpr float reference_easing = 0.25f;
    constexpr float max_first_person_offset = 0.5f; // meters

    c_bomb_preview& preview = context.scene.projectiles->bomb_preview;
    const bool was_shown = std::exchange(preview.is_shown, false);
    c_scene_object_character* const character = context.scene.get_local_character();
    if (!character)
        return;
    g_may_local_player_use_workbench = is_local_player_authorized(context.network);
    c_local_player& player = context.local_player;
    // One who dies in a bed stays there.
    set_local_sleeping(context, character->in_bed && !player.is_incapacitated_screen);
    if (!character->seat)
    {
        post_event(context.logic_to_game, c_event_logic_to_game_update_pilot_seat_labels{});
        player.driver_alerts = "";
        player.driver_alert_ticks = 0;
    }
    else if (update_driver_alerts(context.scene, player, *character->seat) ||
             character->seat->get_latched_switches() != player.shown_switches ||
             character->seat->get_latched_axes() != player.shown_axes || g_is_gamepad_used != player.shows_gamepad)
        post_seat_hints(context, *character, /*shows_new_switches*/ true);
    update_incapacitation(context, *character);
    warn_of_leak(context, *character);
    context.logic.interaction->update(context, *character);
    player.bomb_placement = find_bomb_placement(context, *character);
    const mm_mat4d& bomb = player.bomb_placement.world_transform;
    preview = {player.bomb_placement.is_valid, bomb, was_shown ? preview.transform : bomb};

    character->is_photo_mode = context.logic.is_photo_mode;
    character->is_first_person = !character->third_person_view && player.camera_offset < max_first_person_offset &&
                                 !character->is_photo_mode && !player.is_in_character_editor;
    mm_mat4d eased;
    quat_to_mat4d_rotation(quat_slerp(quat_from_mat3(player.reference_rotation),
                                      quat_from_mat4d(character->get_heading_frame()), reference_easing),
                           eased);
    player.reference_rotation = mat4d_get_rotation(eased);
}

mm_vec3d get_camera_offset(const mm_vec3d& back, double distance, double max_drop)
{
    const mm_vec3d offset = back * distance;
    const double across = std::hypot(offset.x, offset.z);
    if (offset.y >= -max_drop || across == 0)
        return offset;
    const double scale = std::sqrt(max(distance * distance - max_drop * max_drop, 0.0)) / across;
    return {offset.x * scale, -max_drop, offset.z * scale};
}

// Finds the first object that hides what is behind it from the local player's camera. A seated player's camera passes
// through vehicles, whose load may be right behind a seat.
static bool find_obstacle(const c_character_context& context, const c_scene_object_character& character,
                          const mm_ray& ray, mm_raycast_hit& obstacle)
{
    constexpr int32_t lasting = collision::fixed | collision::rotor; // Clients' trees are in the rotors' group.
    mm_ring_queue<mm_raycast_hit> hits;
    context.physics.raycast_all(ray, hits, collision::ray_group, character.is_seated() ? lasting : collision::ray_mask);
    for (const mm_raycast_hit& hit : hits)
    {
        const e_physics_user kind = hit.object && hit.object->owner ? hit.object->owner->kind : e_physics_user::none;
        const bool is_vehicle = kind == e_physics_user::vehicle_body || kind == e_physics_user::component;
        if (kind != e_physics_user::character && !(is_vehicle && character.is_seated()))
        {
            obstacle = hit;
            return true;
        }
    }
    return false;
}

// Moves the view to the player's head. A seat that has tipped over can press its occupant's head into the ground, where
// it is dark. The view then stays above the ground, and is level instead of facing it.
static void place_eyes(const c_character_context& context, const c_scene_object_character& character, mm_mat4d& view)
{
    constexpr double clearance = 0.2, leveling_depth = 0.1; // meters
    constexpr float min_slope_normal = 0.3f;                // Walls and ceilings aren't ground.
    const mm_vec3d head = character.get_head_position();
    view.columns[3].xyz = head;
    if (!character.seat)
        return;
    const mm_vec3d seat = character.seat->get_world_position();
    mm_raycast_hit ground;
    if (!find_obstacle(context, character, {seat, head + vec3d_normalized(head - seat) * clearance}, ground) ||
        ground.normal.y < min_slope_normal)
        return;
    const mm_vec3d normal = vec3d_init_from_vec3(ground.normal);
    const double height = vec3d_dot(head - ground.point, normal);
    view.columns[3].xyz += normal * std::max(0.0, clearance - height);
    if (height >= 0)
        return;
    mm_mat4d level;
    mat4d_set_rotation_y(level, std::atan2(view.columns[2].xyz.x, view.columns[2].xyz.z));
    const auto share = static_cast<float>(std::min(-height / leveling_depth, 1.0));
    quat_to_mat4d_rotation(quat_slerp(quat_from_mat4d(view), quat_from_mat4d(level), share), view);
}

// Returns how far below the eyes the third-person camera stays above the waves. A player who swims, dives or is below
// the sea level in a hull has no such limit.
static float measure_height_above_sea(const c_character_context& context, const c_scene_object_character& character,
                                      const mm_vec3d& eyes)
{
    constexpr double clearance = 0.5; // m
    const c_scene_ocean& ocean = *context.scene.ocean;
    if (character.is_swimming() || eyes.y < ocean.get_surface_height(eyes))
        return FLT_MAX;
    const mm_vec3d back = vec3d_init_from_vec3(-context.local_player.get_view_direction());
    const mm_vec3d camera = eyes + get_camera_offset(back, context.local_player.camera_distance, 0);
    return static_cast<float>(eyes.y - clearance - ocean.get_surface_height(camera));
}

// Returns how far the third-person camera can move back before something is in the way.
static float measure_camera_clearance(const c_character_context& context, const c_scene_object_character& character,
                                      const mm_vec3d& eyes)
{
    const c_local_player& player = context.local_player;
    const mm_vec3d offset = get_camera_offset(vec3d_init_from_vec3(-player.get_view_direction()),
                                              1.1f * player.camera_distance, player.view.max_camera_drop);
    mm_raycast_hit hit;
    return find_obstacle(context, character, {eyes, eyes + offset}, hit) ? std::sqrt(hit.distance_squared) : FLT_MAX;
}

void update_local_view(const c_character_context& context)
{
    const c_scene_object_character* const character = context.scene.get_local_character();
    if (!character || context.logic.is_photo_mode)
        return;
    c_local_view& view = context.local_player.view;
    view.previous_transform = view.transform;
    view.transform = {};
    view.yaw_limits = view.pitch_limits = {};
    if (character->is_seated() || (character->is_on_ladder() && !character->third_person_view))
    {
        const uint32_t pose = character->seat ? character->seat->get_pose() : 0;
        const bool is_narrow =
            pose == c_scene_vehicle_component_seat::pose_lying || pose == c_scene_vehicle_component_seat::pose_harness;
        view.transform = character->transform;
        // A ladder has no front: whoever climbs it may face any direction.
        if (character->seat)
            view.yaw_limits = mm_vec2{-pi, pi} * (is_narrow ? 0.6f : 0.7f);
        view.pitch_limits =
            mm_vec2{pose == c_scene_vehicle_component_seat::pose_lying ? -0.2f : -0.4f, is_narrow ? 0.2f : 0.4f} * pi;
    }
    place_eyes(context, *character, view.transform);
    const mm_vec3d& eyes = view.transform.columns[3].xyz;
    view.max_camera_drop = character->third_person_view ? measure_height_above_sea(context, *character, eyes) : FLT_MAX;
    view.free_distance = character->third_person_view ? measure_camera_clearance(context, *character, eyes) : FLT_MAX;
    if (std::exchange(view.is_third_person, character->third_person_view) != character->third_person_view)
        view.previous_transform = view.transform; // the camera jumps, so there is no motion to blur
}

void post_local_player_displays(const c_character_context& context)
{
    if (g_is_dedicated_server && g_is_server)
        return;
    const c_scene_object_character* const character = context.scene.get_local_character();
    const c_item_data::e_item outfit = character && character->is_first_person && context.logic.is_map_minimised
                                           ? character->record->inventory.get_outfit_item().item
                                           : c_item_data::inventory_none;
    post_event(context.logic_to_game,
               c_event_logic_to_game_set_is_face_mask_visible{outfit == c_item_data::inventory_outfit_diving ||
                                                              outfit == c_item_data::inventory_outfit_scuba});

    for (int32_t hand = 0; hand < 2 && (character || context.logic.is_photo_mode); ++hand)
    {
        const c_scene_vehicle_component_handle* const handle = context.logic.is_photo_mode ? nullptr
                                                               : hand == 0                 ? character->handle_2
                                                                                           : character->handle_1;
        // While the crosshair is on the handle, the prompt there names the key, too.
        const bool is_labelled = handle && handle != context.logic.interaction->find_target_component(context.scene);
        post_event(context.logic_to_game, c_event_logic_to_game_set_handle_visible{hand, is_labelled});
        if (handle)
            post_event(context.logic_to_game,
                       c_event_logic_to_game_set_handle_text{hand, handle->get_world_position()});
    }

    c_event_logic_to_game_set_trim_ui trim;
    if (const c_seat_controls* const controls = character ? find_operated_controls(*character) : nullptr)
    {
        trim.visible = true;
        std::copy_n(std::begin(controls->axis_trims), std::size(trim.values), trim.values);
    }
    post_event(context.logic_to_game, trim);
}

void enforce_view_settings(const c_character_context& context)
{
    c_scene_object_character* const character = context.scene.get_local_character();
    if (!character)
        return;
    const c_difficulty_settings& settings = get_difficulty_settings();
    if (!(character->is_seated() ? settings.third_person_vehicle : settings.third_person) ||
        context.local_player.zoom_view_active || context.local_player.night_vision_active)
        character->third_person_view = false;
}

void explain_refusal(const c_character_context& context, const mm_string& title, const mm_string& reason)
{
    constexpr uint32_t quiet_ticks = 300;
    uint32_t& last = context.local_player.refusal_tick;
    const uint32_t now = context.network.network_tick;
    if (last != 0 && now - last < quiet_ticks)
        return;
    last = now;
    post_event(context.logic_to_game, c_event_logic_to_game_notification{title, reason, notification_failure});
}
