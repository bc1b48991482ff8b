#include "logic/blocks/logic_gate.h"

#include <algorithm>
#include <set>
#include <sstream>
#include <vector>

#include "serialisation/game_settings.h"
#include "support/vehicle_rig.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"

namespace
{
using logic_gate = c_scene_vehicle_component_logic_gate;

// Runs steps such as "1 0 > 1": the on/off and then the number inputs, '>', and the outputs after a tick. The prefix
// "5*" repeats a step.
void run_gate_steps(vehicle_rig& rig, logic_gate& gate, const std::string& steps)
{
    std::istringstream all(steps);
    for (std::string step; std::getline(all, step, ',');)
    {
        const size_t star = step.find('*');
        for (int i = star == step.npos ? 1 : std::stoi(step); i > 0; --i)
        {
            std::istringstream values(step.substr(star + 1));
            float value;
            const auto for_bound_slots = [&](e_logic_node_mode mode, auto visit)
            {
                for (uint32_t n = 0; n < gate.get_logic_slot_count(); ++n)
                    if (c_vehicle_logic_slot& slot = *gate.get_logic_slot(n); slot.node && slot.mode == mode)
                    {
                        ASSERT_TRUE(values >> value) << step;
                        visit(slot);
                    }
            };
            for_bound_slots(e_logic_node_mode::input,
                            [&](c_vehicle_logic_slot& slot) { slot.set_value(value), slot.set_value(value != 0); });
            values.ignore(100, '>');
            rig.tick();
            for_bound_slots(e_logic_node_mode::output,
                            [&](c_vehicle_logic_slot& slot)
                            {
                                const float output =
                                    slot.as_output_f32() ? slot.as_output_f32()->value : slot.as_output_bool()->value;
                                EXPECT_NEAR(output, value, 1e-4) << step << ", " << i << " to go";
                            });
        }
    }
}
} // namespace

TEST(logic_gate, computing_blocks_give_their_outputs)
{
    const char* const limits = "<min_threshold value='2'/><max_threshold value='-1'/>"; // in the wrong order
    const struct
    {
        const char *definition, *steps, *attributes = "", *children = "";
    } cases[] = {
        {"gate_and", "1 0 > 0, 1 1 > 1"},
        {"gate_or", "0 0 > 0, 0 1 > 1"},
        {"gate_xor", "1 0 > 1, 1 1 > 0"},
        {"gate_not", "0 > 1, 1 > 0"},
        {"gate_constant_on", "> 1"},
        {"gate_constant_number", "> 7", "", "<property_output_float_val value='7'/>"},
        {"gate_junction", "1 5 > 5 0, 0 5 > 0 5"},
        {"gate_switchbox", "1 5 6 > 5, 0 5 6 > 6"},
        {"gate_add", "2 3 > 5, 3e38 3e38 > 0"},
        {"gate_subtract", "2 3 > -1"},
        {"gate_negate", "2 > -2"},
        {"gate_multiply", "2 3 > 6"},
        {"gate_divide", "1 0.0000005 > 1 0, 1 0.5 > 0 2"},
        {"gate_modulo", "-7 3 > -1, 7 0 > 0"},
        {"gate_absolute", "-2 > 2"},
        {"gate_less_than", "1 2 > 1, 2 2 > 0"},
        {"gate_greater_than", "3 2 > 1, 2 2 > 0"},
        {"gate_threshold", "-1 > 1, 2 > 1, 2.1 > 0", "", limits},
        {"gate_clamp", "-5 > -1, 1 > 1, 5 > 2", "", limits},
        {"gate_trigonometry", "0.25 > 1"},
        {"gate_trigonometry", "1 > 0.25, 1.5 > 0", "func_type='3'"},
        {"gate_exponent", "-2 > 4"},
        {"gate_exponent", "9 > 3, -2 > 0", "", "<exp value='0.5'/>"},
        {"gate_function", "0 > 1, 2 > 5", "property_text='x*x+y+1'"},
        {"gate_function_3", "1 2 3 > 7", "property_text='x+y*z'"},
        {"gate_function", "2 > 0", "property_text='x+'"},
        {"gate_push_to_toggle", "3* 1 > 1, 0 > 1, 1 > 0"},
        {"gate_memory", "0 0 5 > 9, 1 0 5 > 5, 0 0 6 > 5, 1 1 6 > 9", "", "<property_output_float_val value='9'/>"},
        {"gate_sr_latch", "0 0 > 0 1, 1 0 > 1 0, 0 0 > 1 0, 1 1 > 0 1"},
        {"gate_jk_flip_flop", "2* 1 1 > 1 0, 0 0 > 1 0, 1 1 > 0 1, 1 0 > 1 0, 0 1 > 0 1"},
        {"gate_accumulator", "2 > 2, 3 > 5"},
        {"gate_triangle_wave", "0.6 > 0.6, 0.6 > 1, 0.6 > 0.4, 2 > -1, 0.5 > -0.5"},
        {"gate_blinker", "0 > 0, 30* 1 > 1, 15* 1 > 0, 1 > 1", "timer_scalar_2='0.5' timer_scalar_1='0.25'"},
        {"gate_delay", "3* 1 > 0, 9* 0 > 0, 6* 1 > 0, 1 > 1", "timer_scalar_1='0.1'"},
        {"gate_capacitor", "1 > 1, 6* 0 > 1, 0 > 0", "timer_scalar_2='0.1'"},
        {"gate_up_down", "0 0 0 > 1, 0 1 0 > 0.98, 0 0 -2 > 0.94, 1 0 100 > 1", "sensitivity='0.6'",
         "<starting_lever_value value='5'/>"},
        {"gate_pid", "1 0 1 > 2, 1 0 1 > 3, 1 0 2 > 7, 0 0 1 > 0, 1 0 1 > 2"},
        {"gate_pid", "1 0 5 > 6", "", "<pid_controller_ki value='0.5'/><pid_controller_max_error value='1'/>"},
    };
    vehicle_rig rig;
    for (const auto& [definition, steps, attributes, children] : cases)
    {
        SCOPED_TRACE(definition);
        c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add(definition, {}, attributes, children).make_static());
        run_gate_steps(rig, get_component<logic_gate>(vehicle, {}), steps);
        rig.remove(vehicle);
    }
}

TEST(logic_gate, damaged_block_rests_and_broken_block_stops)
{
    constexpr mm_vec3i phase_zero = {1, -1, 0};
    vehicle_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add("gate_constant_on", phase_zero).make_static());
    logic_gate& gate = get_component<logic_gate>(vehicle, phase_zero);
    gate.set_damage(1);
    run_gate_steps(rig, gate, "5* > 1, 6* > 0, 5* > 1");
    gate.set_damage(2);
    run_gate_steps(rig, gate, "12* > 0");
}

TEST(logic_gate, unchanged_inputs_give_their_outputs_again_after_a_rest)
{
    constexpr mm_vec3i phase_zero = {1, -1, 0};
    const struct
    {
        const char* definition;
        std::string inputs, working, resting;
    } cases[] = {
        {"gate_trigonometry", "0.25", "1", "0"},    {"gate_exponent", "-2", "4", "0"},
        {"gate_up_down", "0 0 1000", "1", "0"},     {"gate_sr_latch", "1 0", "1 0", "0 0"},
        {"gate_jk_flip_flop", "1 0", "1 0", "0 0"}, {"gate_push_to_toggle", "1", "1", "0"},
    };
    vehicle_rig rig;
    for (const auto& [definition, inputs, working, resting] : cases)
    {
        SCOPED_TRACE(definition);
        c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add(definition, phase_zero).make_static());
        logic_gate& gate = get_component<logic_gate>(vehicle, phase_zero);
        gate.set_damage(1);
        const std::string works = inputs + " > " + working, rests = inputs + " > " + resting;
        run_gate_steps(rig, gate, "5* " + works + ", 6* " + rests + ", 5* " + works);
        rig.remove(vehicle);
    }
}

TEST(logic_gate, reload_keeps_an_output_that_differs_from_the_initial_one)
{
    vehicle_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add("gate_sr_latch", {}).make_static());
    run_gate_steps(rig, get_component<logic_gate>(vehicle, {}), "1 0 > 1 0, 0 0 > 1 0");
    run_gate_steps(rig, get_component<logic_gate>(rig.reload(vehicle), {}), "0 0 > 1 0");
}

TEST(logic_gate, reports_each_missing_link_once)
{
    vehicle_rig rig;
    logic_gate& radar = get_component<logic_gate>(rig.spawn(vehicle_design().add("sensor_radar", {})), {});
    mm_string text;
    radar.update_error_tooltip(text);
    EXPECT_EQ(text, "Electric not connected\nInput not connected: def_sensor_radar_node4_label");
    radar.notify_link_changed({}, e_logic_node_type::electric, true);
    EXPECT_TRUE(radar.has_missing_input());
    radar.notify_link_changed(radar.input_float_1.node->position, e_logic_node_type::number, true);
    EXPECT_FALSE(radar.has_missing_input());
}

TEST(logic_gate, works_without_the_links_that_it_does_not_report)
{
    const struct
    {
        const char *definition, *settings;
        std::vector<const char*> linked; // the labels of its inputs
        bool is_reported;
    } cases[] = {{"gate_function_3", R"(property_text="max(x, 2) * 2")", {}, true},
                 {"gate_function_3", R"(property_text="max(x, 2) * 2")", {"x"}, false},
                 {"gate_function_3", R"(property_text="x + z")", {"x", "y"}, true},
                 {"gate_function_3", R"(property_text="x + z")", {"x", "z"}, false},
                 {"gate_function", R"(property_text="pi")", {}, false},
                 {"sensor_compass", "", {}, false},
                 {"sensor_clock", "", {"Backlight"}, true},
                 {"sensor_clock", "", {"Backlight", "Electric"}, false},
                 {"sensor_physics_active", "", {"Electric"}, false},
                 {"sensor_laser", "", {"Electric", "Channel"}, true},
                 {"sensor_laser", "", {"Electric", "Active"}, false},
                 {"sensor_laser_point", "", {"Electric"}, false},
                 {"gate_memory", "", {"Set"}, true},
                 {"gate_memory", "", {"Set", "Input"}, false},
                 {"gate_up_down", "", {"Up"}, true},
                 {"gate_up_down", "", {"Up", "Down"}, false},
                 {"gate_up_down", "", {"Rate"}, false},
                 {"gate_add", "", {"A"}, true}};
    vehicle_rig rig;
    for (const auto& row : cases)
    {
        c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add(row.definition, {}, row.settings).make_static());
        logic_gate& gate = get_component<logic_gate>(vehicle, {});
        std::string links;
        for (const c_logic_node_definition& node : gate.definition->logic_nodes)
            if (node.mode == e_logic_node_mode::input && std::ranges::count(row.linked, node.label.view()) != 0)
            {
                gate.notify_link_changed(node.position, node.type, true);
                links += " " + std::string(node.label);
            }
        EXPECT_EQ(gate.has_missing_input(), row.is_reported) << row.definition << " " << row.settings << links;
        rig.remove(vehicle);
    }
}

TEST(logic_gate, every_kind_delivers_finite_numbers_and_survives_a_reload)
{
    vehicle_rig rig;
    get_game_mode_settings().infinite_batteries = true;
    std::set<e_logic_gate_type> kinds;
    for (const c_vehicle_component_definition* definition : rig.scene.tech_tree->definitions)
    {
        if (definition->type != 16)
            continue;
        SCOPED_TRACE(definition->name);
        vehicle_design design;
        design.add(std::string(definition->name), {}, "property_text='x*x*x+y+z'");
        int receivers = 0;
        for (const c_logic_node_definition& node : definition->logic_nodes)
            if (node.type == e_logic_node_type::number && node.mode == e_logic_node_mode::output)
            {
                ++receivers;
                design.add("dial", {receivers, 0, 0}).link(node.position, {receivers, 0, 0}, node.type);
            }
        c_scene_vehicle* vehicle = &rig.spawn(design.make_static(), {0, 10, 0});
        logic_gate& gate = get_component<logic_gate>(*vehicle, {});
        kinds.insert(gate.gate_type);

        for (const float input : {0.0f, 1e38f, -1e38f, std::nanf(""), 0.25f})
        {
            for (uint32_t i = 0; i < gate.get_logic_slot_count(); ++i)
                if (c_vehicle_logic_slot& slot = *gate.get_logic_slot(i); slot.node)
                    slot.set_value(input), slot.set_value(true);
            rig.tick(5);
            for (int x = 1; x <= receivers; ++x)
                EXPECT_TRUE(std::isfinite(vehicle->find_slot_at({x, 0, 0}, e_logic_node_type::number)
                                              ->as_logic_slot()
                                              ->as_input_f32()
                                              ->value))
                    << input;
        }
        c_draw_item_collector collector;
        gate.render(collector.items, {}, {}, {.is_forced = true, .collector = &collector});
        EXPECT_EQ(collector.items.empty(), !definition->mesh_0->loaded);
        EXPECT_EQ(collector.lasers.size(), uint32_t{gate.is_laser_emitting()});

        constexpr uint32_t design_and_state = 0b101;
        const mm_string saved = vehicle->write_text(design_and_state);
        vehicle = &rig.reload(*vehicle);
        EXPECT_EQ(vehicle->write_text(design_and_state), saved);
        rig.remove(*vehicle);
    }
    EXPECT_EQ(kinds.size(), static_cast<size_t>(e_logic_gate_type::count));
}
