// The loading screen shown until the world around the player is loaded and the server allows them to spawn.
#pragma once

#include <optional>

#include "foundation/math/vector.h"
#include "game_states/game_state.h"

class mm_ui;

class c_game_state_spawning final : public c_game_state
{
public:
    static constexpr uint32_t ticks_before_spawn = 30;

    c_game_state_spawning();
    ~c_game_state_spawning() override;

    void initialise(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                    c_scene& world, c_logic_to_game_queue& logic_to_game) override;
    void unload(mm_platform& platform, c_application_data& application_data) override;
    void enter(const c_game_state_context& context) override;
    void update(const c_game_state_context& context, c_logic_to_game_queue& logic_to_game) override;
    void render(const c_game_state_context& context, const c_frame_output& frame) override;

    void notify_ready_to_spawn(); // Called when the server allows the spawn.
    bool is_done() const { return spawn_phase == e_phase::done; }

    std::unique_ptr<mm_ui> interface_root; // Hides the loading world; null on a dedicated server.

private:
    enum class e_phase : uint32_t
    {
        waiting_for_server,
        waiting_for_world,
        placing_characters,
        done
    };

    bool is_surrounding_loaded();
    void hold_character();

    c_scene* scene = nullptr;
    uint32_t vehicle_wait_ticks = 0;
    std::optional<mm_vec3d> held_position; // where the character waits, which may have no ground yet
    uint32_t spawn_countdown = 0;
    e_phase spawn_phase = e_phase::waiting_for_server;
};
