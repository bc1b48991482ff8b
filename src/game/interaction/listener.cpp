#include "game/interaction/listener.h"

#include "audio/audio_environment_manager.h"
#include "characters/character.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/sky/scene_weather_particles.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/values.h"
#include "game/characters/local_player.h"
#include "game/game_logic.h"
#include "platform/role.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/objects/area_objects.h"
#include "scene/scene.h"
#include "scene/sky_state.h"
#include "scene/world_clock.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/volcano_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

float get_indoor_factor(const c_scene_tile_definition& tile, const mm_vec3d& position)
{
    double factor = 0;
    for (const c_scene_object_tile_zone& zone : tile.mission_zones)
    {
        if (zone.zone_type != c_scene_object_tile_zone::audio_indoor)
            continue;
        const mm_vec3d point = zone.inverse_transform * position;
        const mm_aabb &inner = zone.inner_bounds, &outer = zone.outer_bounds;
        double inside = 1;
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            if (point[axis] >= inner.min[axis] && point[axis] <= inner.max[axis])
                continue;
            if (point[axis] < outer.min[axis] || point[axis] > outer.max[axis])
                inside = 0;
            else if (point[axis] < inner.min[axis])
                inside = min(inside, inverse_lerp_clamped(point[axis], outer.min[axis], inner.min[axis]));
            else
                inside = min(inside, inverse_lerp_clamped(point[axis], outer.max[axis], inner.max[axis]));
        }
        factor = max(factor, inside);
    }
    return static_cast<float>(factor);
}

void reset_photo_mode(const c_character_context& context)
{
    post_event(context.logic_to_game,
               c_event_logic_to_game_reset_photo_mode_ui{.day_fraction = context.scene.clock->get_day_fraction()});
    if (context.scene.get_local_character())
        post_event(context.logic_to_game, c_event_logic_to_game_set_camera_to_photo_mode_ui{});
}

static void update_indoor_audio_factor(const c_scene& scene, const mm_vec3d& listener)
{
    const c_scene_tile_definition* const tile = scene.tiles->find_simulating_definition(listener);
    c_audio_environment_manager& audio = *scene.environment_audio;
    audio.wind.indoor_factor = audio.rain.indoor_factor = audio.ocean.indoor_factor =
        tile ? get_indoor_factor(*tile, listener) : 0;
}

// The tint starts 10 m below the surface and is complete at about 129 m. It holds inside a flooded compartment.
static void update_view_water_state(const c_character_context& context, const mm_vec3d& view_point)
{
    const c_water_sample water = context.logic.sample_water_at(view_point);
    c_local_view& view = context.local_player.view;
    view.is_below_ocean_surface = water.below_ocean_surface;
    view.previous_water_level = std::exchange(view.water_level, water.water_level);
    view.is_underwater = water.underwater;

    c_sky_state& sky = *context.scene.sky_state;
    if (!water.underwater)
        sky.set_underwater_tint(false, 0);
    else if (!water.in_vehicle_water)
        sky.set_underwater_tint(true, min(std::pow(max(water.depth - 10, 0.0f), 1.3f) / 500, 1.0f));
}

static void update_photo_view(const c_character_context& context, const c_scene_object_character* character,
                              bool is_running)
{
    const c_scene& scene = context.scene;
    c_local_player& player = context.local_player;
    if (player.photo_mode_environment_step || !is_running)
        scene.sky_state->show_time(player.photo_mode_environment_step.value_or(scene.clock->get_day_fraction()),
                                   *scene.weather, *scene.env_data, *scene.sky, context.logic.camera_position);

    c_local_view& view = player.view;
    view.previous_transform = view.transform;
    mat4d_set_rotation(view.transform,
                       character && player.is_roll_with_player ? mat4d_get_rotation(character->transform) : mm_mat3());
    if (character)
        view.transform.columns[3].xyz = character->get_head_position();
}

static void post_map_camera(const c_character_context& context)
{
    if (!context.scene.local_player)
        return;
    const mm_vec3 direction = context.local_player.get_view_direction();
    mm_mat3 heading;
    mat3_set_rotation_y(heading,
                        std::hypot(direction.x, direction.z) > 1e-6f ? std::atan2(direction.x, direction.z) : 0);
    post_event(context.logic_to_game,
               c_event_logic_to_game_set_map_camera_transforms{context.scene.local_player->transform, heading});
}

static float get_hazard_shake(const c_scene& scene, const mm_vec3d& position)
{
    float shake = scene.volcano_manager->get_camera_shake(position);
    for (const c_weather_tornado& tornado : scene.weather->tornadoes)
    {
        const float influence = tornado.get_influence(position);
        shake = max(shake, 0.5f * influence * influence);
    }
    return shake;
}

static void post_environment_displays(const c_character_context& context, const mm_vec3d& listener)
{
    const c_scene_weather& weather = *context.scene.weather;
    const c_scene_ocean& ocean = *context.scene.ocean;
    const c_world_clock& clock = *context.scene.clock;
    const c_game_mode_settings& settings = get_game_mode_settings();
    const c_weather_sample sample = weather.sample(listener);
    const bool is_set = settings.override_weather;
    post_event(context.logic_to_game,
               c_event_logic_to_game_set_weather_ui{
                   .rogue_wave_state = static_cast<int32_t>(ocean.tsunami.state),
                   .rogue_wave_value = static_cast<int32_t>(ocean.tsunami.type),
                   .rogue_wave_elapsed = ocean.tsunami.magnitude,
                   .rogue_wave_duration = static_cast<int32_t>(ocean.tsunami.lifetime),
                   .day_fraction = clock.get_day_fraction(),
                   .fog = is_set ? weather.fog_override.target : sample.fog,
                   .rain = is_set ? weather.rain_override.target : sample.rain,
                   .wind_strength = is_set ? weather.wind_override.target : sample.wind,
                   .natural_weather = !is_set,
                   .wind_direction = settings.override_wind ? weather.wind_direction_override : sample.wind_direction,
                   .storm_active = weather.has_active_tornado(),
                   .can_start_wave = ocean.can_start_tsunami(1)});
    post_event(context.logic_to_game,
               c_event_logic_to_game_update_wave_data_ui{
                   {ocean.target_amplitude, ocean.choppiness, ocean.get_wind().x, ocean.get_wind().y}});
    post_event(context.logic_to_game,
               c_event_logic_to_game_set_time_and_date{clock.get_time(), clock.get_day_fraction()});
}

void update_listener(const c_character_context& context, bool is_running)
{
    constexpr uint32_t fade_in_ticks = 120;
    constexpr float shake_decay = 0.0025f; // per tick
    if (g_is_dedicated_server && g_is_server)
        return;
    c_game_logic& logic = context.logic;
    const c_scene& scene = context.scene;
    const c_scene_object_character* const character = scene.get_local_character();

    if (!std::exchange(context.local_player.has_faded_in, true))
    {
        reset_photo_mode(context);
        context.local_player.start_fade(context.logic_to_game, fade_in_ticks, 1, 0);
    }
    if (is_running)
        post_event(context.logic_to_game, c_event_logic_to_game_set_currency_display{scene.game_data->currency,
                                                                                     scene.game_data->research_points});
    else
        scene.weather_particles->wrap(logic.camera_position);
    if (logic.is_photo_mode)
        update_photo_view(context, character, is_running);
    post_map_camera(context);

    if (is_running && character)
        logic.camera_shake = max(logic.camera_shake, get_hazard_shake(scene, character->get_position()));
    if (logic.camera_shake > 0)
    {
        post_event(context.logic_to_game, c_event_logic_to_game_add_camera_shake{logic.camera_shake, false});
        logic.camera_shake = max(logic.camera_shake - shake_decay, 0.0f);
    }

    const mm_vec3d listener = character && !character->third_person_view && !logic.is_photo_mode
                                  ? character->get_head_position()
                                  : logic.camera_position;
    update_indoor_audio_factor(scene, listener);
    post_environment_displays(context, listener);
    update_view_water_state(context, listener);
    scene.environment_audio->set_listener(listener, scene.ocean->get_surface_height(listener),
                                          scene.sky_state->underwater_tint_active);
}
