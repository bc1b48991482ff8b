// The table that dispatches game-to-logic events to their handlers.
#include "foundation/assert.h"
#include "foundation/threads/world_access.h"
#include "game/events/game_to_logic_handlers.h"

#include "game/game_logic.h"
#include "scene/scene.h"

namespace
{

struct game_to_logic_row
{
    template <class payload> static constexpr game_to_logic_row handled()
    {
        return {logic_event_id<payload>, [](const c_session& session, const c_event_game_to_logic& event)
                { apply_event(session, *event.get_if<payload>()); }};
    }

    int32_t id;
    void (*apply)(const c_session& session, const c_event_game_to_logic& event);
};

constexpr game_to_logic_row game_to_logic_rows[] = {
    game_to_logic_row::handled<c_event_game_to_logic_set_is_simulation_paused>(),
    game_to_logic_row::handled<c_event_game_to_logic_save_scene>(),
    game_to_logic_row::handled<c_event_game_to_logic_map_hover>(),
    game_to_logic_row::handled<c_event_game_to_logic_set_is_photo_mode>(),
    game_to_logic_row::handled<c_event_game_to_logic_set_photo_mode_camera_parameters>(),
    game_to_logic_row::handled<c_event_game_to_logic_reset_photo_mode>(),
    game_to_logic_row::handled<c_event_game_to_logic_toggle_photo_mode_paused>(),
    game_to_logic_row::handled<c_event_game_to_logic_set_is_roll_with_player>(),
    game_to_logic_row::handled<c_event_game_to_logic_set_is_render_player>(),
    game_to_logic_row::handled<c_event_game_to_logic_toggle_cinematic_camera>(),
    game_to_logic_row::handled<c_event_game_to_logic_spawn_rogue_wave>(),
    game_to_logic_row::handled<c_event_game_to_logic_spawn_whirlpool>(),
    game_to_logic_row::handled<c_event_game_to_logic_spawn_tornado>(),
    game_to_logic_row::handled<c_event_game_to_logic_spawn_meteor>(),
    game_to_logic_row::handled<c_event_game_to_logic_spawn_volcanic_eruption>(),
    game_to_logic_row::handled<c_event_game_to_logic_spawn_megalodon>(),
    game_to_logic_row::handled<c_event_game_to_logic_spawn_kraken>(),
    game_to_logic_row::handled<c_event_game_to_logic_key_action>(),
    game_to_logic_row::handled<c_event_game_to_logic_clear_keypad_button>(),
    game_to_logic_row::handled<c_event_game_to_logic_set_map_minimised>(),
    game_to_logic_row::handled<c_event_game_to_logic_set_audio_volumes>(),
    game_to_logic_row::handled<c_event_game_to_logic_set_camera_controller_status>(),
    game_to_logic_row::handled<c_event_game_to_logic_unlock_islands>(),
    game_to_logic_row::handled<c_event_game_to_logic_unlock_components>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_set_vehicle_render_mode>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_set_is_scene_paused>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_scene_step>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_reload_particles>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_add_damage_raycast>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_ignite_tree>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_extinguish_all_trees>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_spawn_vehicle>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_spawn_character>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_spawn_dynamic_object>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_spawn_animal>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_spawn_creature>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_spawn_fish>(),
    game_to_logic_row::handled<c_event_game_to_logic_spawn_emp>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_toggle_flying>(),
    game_to_logic_row::handled<c_event_game_to_logic_debug_physics_snapshot>(),
    game_to_logic_row::handled<c_event_game_to_logic_clear_radiation>(),
    game_to_logic_row::handled<c_event_game_to_logic_give_equipment>(),
    game_to_logic_row::handled<c_event_game_to_logic_set_drill_speed>(),
    game_to_logic_row::handled<c_event_game_to_logic_oil_spill>(),
};

constexpr const game_to_logic_row* find_game_to_logic_row(int32_t id)
{
    return std::ranges::find(game_to_logic_rows, id, &game_to_logic_row::id);
}

#define CHECK_ROW(id, type)                                                                                            \
    static_assert(find_game_to_logic_row(id) != std::end(game_to_logic_rows), #type " needs a row");
GAME_TO_LOGIC_EVENTS(CHECK_ROW)
#undef CHECK_ROW

} // namespace

void c_game_logic::handle_game_to_logic_event(const c_session& session, const c_event_game_to_logic& event)
{
    mm_assert(may_use_world());
    find_game_to_logic_row(event.get_type())->apply(session, event);
}
