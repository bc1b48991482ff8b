// A dedicated server with one player and an addon whose Lua expressions the test evaluates.
#pragma once

#include "game_states/simulation/simulation_state.h"
#include "network/events/session_events.h"
#include "network/requests/player_requests.h"
#include "scene/world_clock.h"
#include "scripting/addons/addon_manager.h"
#include "server/vehicle_texts.h"
#include "support/addon_files.h"
#include "support/captured_log.h"
#include "support/run_until.h"
#include "support/simulated/simulated_session.h"
#include "support/test_addon.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// Lua statements, then an expression and its expected values after the ticks that a change needs.
struct script_case
{
    const char* statements;
    const char* expression;
    const char* expected;
};

// Lets an addon change the running server.
inline void connect_addon(simulated_session& session, test_addon& addon)
{
    c_application_state_game& application = session.server.application;
    addon.script.context = {&session.server.application_data, &application.simulation->game_logic.script_operators,
                            &session.server.platform};
}

inline std::string evaluate_on_server(simulated_session& session, test_addon& addon, const std::string& expression)
{
    const std::string result = addon.evaluate(expression);
    session.server.settings = get_game_settings();
    return result;
}

class script_session : public testing::Test
{
protected:
    explicit script_session(e_test_world world = e_test_world::bare_ocean) : session(60, 0, world)
    {
        connect_addon(session, addon);
        scene.scripts->scripts[0]->path = addon.script.path;
        run(R"lua(
            for name, f in pairs(server) do _ENV[name] = f end
            at = matrix.translation
            zeros = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}
            function exists(_, ok) return ok end
            function where(m, ok) return string.format("%.0f %.0f %.0f", m[13], m[14], m[15]), ok end
        )lua");
        session.run(5);
    }

    void run(const std::string& statements)
    {
        EXPECT_EQ(evaluate("(function() " + statements + " end)()"), "") << statements;
    }

    std::string evaluate(const std::string& expression) { return evaluate_on_server(session, addon, expression); }

    void check(std::initializer_list<script_case> cases)
    {
        for (const script_case& row : cases)
        {
            if (*row.statements)
            {
                run(row.statements);
                session.run(5);
            }
            EXPECT_EQ(evaluate(row.expression), row.expected) << row.statements << " -> " << row.expression;
        }
    }

    // Ticks, giving the worker threads time, until the Lua expression is true.
    [[nodiscard]] bool wait_for(const std::string& condition)
    {
        return wait_until([&] { return evaluate("(" + condition + ")") == "true"; });
    }
    [[nodiscard]] bool wait_until(const std::function<bool()>& is_reached)
    {
        return step_until(
            is_reached,
            [&]
            {
                session.run(1);
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            },
            20000);
    }

    static std::string named_part(const std::string& definition, int x, const std::string& name)
    {
        std::string text = part(definition, x);
        return text.insert(text.find("<o ") + 3, "custom_name=\"" + name + "\" ");
    }

    // Saves a vehicle that `spawnVehicle` finds under the name.
    void write_vehicle(const std::string& name, const std::string& parts)
    {
        ASSERT_TRUE(files.write_user_text_file("data/vehicles/" + name + ".xml", vehicle_text({parts})));
    }

    // Sets the Lua variable v to a loaded vehicle that has one component of each kind that scripts address.
    void spawn_test_rig()
    {
        write_vehicle("rig", named_part("button_push", 0, "horn") + named_part("button_keypad_large", 5, "pad") +
                                 named_part("fluid_tank_medium", 10, "t") + named_part("battery_small", 20, "cell") +
                                 named_part("coal_hopper", 30, "coal") + named_part("seat", 40, "helm") +
                                 named_part("weapon_machine_gun", 50, "gun") + named_part("dial", 60, "dial") +
                                 part("sign", 65) + part("rope_hook", 70) + part("rope_hook", 75) +
                                 part("01_block", 80));
        run("v = spawnVehicle(at(30, 20, 0), 'rig')");
        scene.vehicles->records.back()->is_static = true;
        ASSERT_TRUE(wait_for("getVehicleSimulating(v)"));
        session.run(2);
    }

    std::vector<std::string> get_chat() const
    {
        std::vector<std::string> lines;
        for (const auto* const line : player.get_events<c_server_to_client_event_chat_message>())
            lines.emplace_back((line->sender_name + "|" + line->message).view());
        return lines;
    }

    // Returns the last event of its kind that the player has received.
    template <class event> event last_event()
    {
        session.run(5);
        const std::vector<const event*> events = player.get_events<event>();
        EXPECT_FALSE(events.empty());
        return events.empty() ? event() : *events.back();
    }

    const captured_log log;
    simulated_session session;
    c_scene& scene = *session.server.application.scene;
    c_game_logic& logic = session.server.application.simulation->game_logic;
    mm_file_system& files = session.server.platform.file_system;
    test_addon addon{*scene.scripts};
    bare_client& player = session.join(76561198012345678);
};
