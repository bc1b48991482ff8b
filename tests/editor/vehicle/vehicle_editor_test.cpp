#include "editor/vehicle/vehicle_editor.h"

#include "editor/vehicle/dead_ends.h"
#include "editor/vehicle/gizmos/vehicle_editor_gizmos.h"
#include "editor/vehicle/loose_bodies.h"
#include "editor/vehicle/triangle_mesh.h"
#include "foundation/io/state_file.h"
#include "foundation/math/transforms.h"
#include "logic/microprocessor/microprocessor_definition.h"
#include "logic/microprocessor/vehicle_microprocessor.h"
#include "network/messages/messages.h"
#include "platform/input/key_codes.h"
#include "platform/text/localization.h"
#include "serialisation/game_settings.h"
#include "serialisation/player_settings.h"
#include "support/full_disk.h"
#include "support/microcontroller_xml.h"
#include "support/process_state.h"
#include "support/vehicle_rig.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/machinery/plant_designs.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/definition/definition_library.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <random>

namespace
{
constexpr mm_color8 red_paint = {255, 0, 0, 255};
using action = e_editor_action;

std::string get_warning(const c_scene_vehicle_component_dynamic_base& part)
{
    mm_string text;
    part.update_error_tooltip(text);
    EXPECT_EQ(part.has_missing_input(), !text.empty()) << part.definition->name;
    return text.c_str();
}

struct vehicle_editor : testing::Test
{
    vehicle_editor()
    {
        library.load_definitions(files);
        enter(vehicle_design().add("01_block", {}));
    }
    void enter(const vehicle_design& design, const std::string& name = "")
    {
        constexpr std::string_view root = "<vehicle";
        std::string text = design.to_xml();
        if (!name.empty())
            text.insert(text.find(root) + root.size(), " title=\"" + name + "\"");
        editor.enter({"bench", {}, {8, 8, 8}}, mm_buffer(text.data(), text.size()));
        editor.on_key(13, true); // "1" chooses the block
    }
    void point_at(const mm_vec3i& voxel, double height = 0.12)
    {
        const mm_vec2 point =
            editor.camera.camera.project_to_screen(editing::to_meters(voxel) + mm_vec3d{0, height, 0});
        editor.on_mouse_move({point.x, -point.y}, {0.1f, 0}, 0);
        editor.update();
    }
    void click()
    {
        editor.on_mouse_button(0, true);
        editor.update();
        editor.on_mouse_button(0, false);
    }
    void click(const mm_vec3i& voxel) { point_at(voxel), click(); }
    // Returns how the editor turns a new part that is held against a side of a single other one.
    mm_mat3i hold_against_block(std::string_view part, const mm_vec3i& side, const char* neighbor = "01_block")
    {
        enter(vehicle_design().add(neighbor, {}));
        editor.placement.choose_definition(*library.find_definition(part));
        const mm_ray_dir ray = {vehicle().transform * vec3d_init_from_vec3(vec3i_to_vec3(side)),
                                vec3i_to_vec3(mm_vec3i{} - side)};
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
        EXPECT_EQ(editor.placement.ghost_entries.size(), 1u);
        return editor.placement.placement.rotation;
    }
    void drag(const mm_vec3i& from, const mm_vec3i& to, double height)
    {
        point_at(from, height);
        editor.on_mouse_button(0, true);
        point_at(to, height);
        editor.on_mouse_button(0, false);
    }
    c_scene_vehicle& vehicle() { return *editor.document.vehicle; }
    size_t count() { return editing::list_components(vehicle()).size(); }
    std::multiset<std::string> describe()
    {
        std::multiset<std::string> parts;
        for (c_editor_component* component : editing::list_components(vehicle()))
        {
            const c_component_snapshot snapshot(*component);
            parts.insert(std::string(component->definition->name) + std::to_string(component->definition->mirror_bits) +
                         std::to_string(component->body->unique_id) +
                         std::string(snapshot.info.state.begin(), snapshot.info.state.end()));
        }
        return parts;
    }

    test_folder folder;
    scoped_process_state state{e_test_role::client, &folder};
    mm_file_system files;
    c_vehicle_component_definition_library library;
    c_vehicle_editor_options options;
    uint32_t backup_slot = 0;
    c_vehicle_editor editor{library, options, files, backup_slot};
};
} // namespace

TEST_F(vehicle_editor, spawns_the_block_placed_in_the_middle_of_the_screen)
{
    click();
    editor.surroundings.money = 3;
    editor.handle_action(action::spawn);
    EXPECT_FALSE(editor.spawn_request);
    editor.surroundings.money = 4;
    editor.handle_action(action::spawn);
    mm_buffer text;
    ASSERT_TRUE(editor.spawn_request && decompress_buffer(editor.spawn_request->vehicle_data, text));
    EXPECT_NE(std::string(text.begin(), text.end()).find("<vp y=\"1\"/>"), std::string::npos);
    EXPECT_EQ(count(), 2u);
}

TEST_F(vehicle_editor, new_designs_have_no_name_until_they_are_saved)
{
    const mm_string no_name = c_network_message_client_to_server_request_spawn_vehicle::no_name;
    const auto get_spawned_name = [&]
    {
        editor.surroundings.money = 1000;
        editor.handle_action(action::spawn);
        return editor.spawn_request ? editor.spawn_request->vehicle_name : "no request";
    };
    EXPECT_EQ(get_spawned_name(), "") << "the server knows the name of a vehicle that was in the world";
    editor.handle_action(action::new_vehicle);
    EXPECT_EQ(get_spawned_name(), no_name);
    editor.enter({"bench", {}, {8, 8, 8}}, {});
    EXPECT_EQ(get_spawned_name(), no_name);
    editor.file_name = "Tug";
    editor.handle_action(action::save_as);
    EXPECT_EQ(get_spawned_name(), "Tug");
}

TEST_F(vehicle_editor, clicks_at_an_edge_in_the_middle_of_the_screen_build_on)
{
    editor.on_mouse_move({0, 0.05f}, {}, 0); // The block's edge points at the camera.
    for (size_t blocks = 2; blocks < 5; ++blocks)
    {
        editor.update();
        click();
        EXPECT_EQ(count(), blocks);
    }
}

TEST_F(vehicle_editor, bad_files_keep_the_vehicle_and_its_history)
{
    for (int32_t y = 0; y < 5; ++y)
        click({0, y, 0});
    ASSERT_TRUE(files.write_user_text_file("text.xml", "no <XML"));
    ASSERT_TRUE(files.write_user_text_file("long.xml", vehicle_design().fill({}, {32, 0, 0}).to_xml()));
    fill_localization_table(files);
    for (const auto& [path, cause] :
         {std::pair("text.xml", "damaged"), std::pair("missing.xml", "not be found"), std::pair("long.xml", "")})
    {
        editor.load_path = path;
        editor.message = "";
        editor.handle_action(action::load);
        EXPECT_EQ(editor.page == e_editor_page::load_error, *cause == 0) << path; // which says that it is too large
        EXPECT_NE(editor.message.view().find(cause), std::string_view::npos) << path;
        editor.handle_action(action::dismiss);
    }
    for (size_t left = 6; left > 1; --left, editor.handle_action(action::undo))
        EXPECT_EQ(count(), left);
    EXPECT_EQ(count(), 1u);
}

TEST_F(vehicle_editor, redo_restores_paint_that_a_placement_followed)
{
    const auto top_color = [&] { return std::ranges::count(get_component(vehicle(), {}).surface_colors, red_paint); };
    editor.paint.color = red_paint;
    editor.set_tool(e_editor_tool::paint);
    click({});
    editor.set_tool(e_editor_tool::place);
    click({});
    editor.document.undo(), editor.document.undo();
    EXPECT_EQ(top_color(), 0);
    editor.document.redo();
    EXPECT_EQ(top_color(), 1);
    EXPECT_EQ(count(), 1u);
    editor.document.redo();
    EXPECT_EQ(count(), 2u);
}

TEST_F(vehicle_editor, fast_paint_stroke_leaves_no_gaps)
{
    vehicle_design row;
    for (int32_t x = -3; x <= 3; ++x)
        row.add("01_block", {x, 0, 0});
    enter(row);
    const auto count_painted = [&]
    {
        return std::ranges::count_if(editing::list_components(vehicle()), [](const c_editor_component* component)
                                     { return std::ranges::count(component->surface_colors, red_paint) == 1; });
    };
    editor.paint.color = red_paint;
    editor.set_tool(e_editor_tool::paint);
    drag({-3, 0, 0}, {3, 0, 0}, 0.12); // within one tick
    EXPECT_EQ(count_painted(), 7);
    editor.document.undo();
    EXPECT_EQ(count_painted(), 0);
}

TEST_F(vehicle_editor, saves_and_exports_only_under_plain_names)
{
    editor.handle_action(action::open_save_name);
    for (const action id : {action::save_as, action::export_mesh})
        for (const char* name : {"", "../x", "a/.."})
        {
            editor.file_name = name;
            editor.handle_action(id);
            EXPECT_EQ(editor.page, e_editor_page::save_name);
            EXPECT_TRUE(editor.message_title == "SAVE FAILED");
            EXPECT_TRUE(editor.message.view().starts_with(*name ? "This name can't be used" : "Please enter a name"));
        }
    EXPECT_TRUE(std::filesystem::is_empty(folder.path));

    editor.file_name = "boat  ";
    for (const action step :
         {action::save_as, action::save_as, action::overwrite, action::overwrite, action::export_mesh})
        editor.handle_action(step);
    EXPECT_EQ(backup_slot, 1u); // the second backup would equal the first
    mm_string mesh;
    ASSERT_TRUE(files.read_user_text_file("export/boat.ply", mesh));
    EXPECT_GE(mesh.find_last("element face 12\n"), 0);
}

TEST_F(vehicle_editor, warns_of_no_shipped_vehicle)
{
    size_t count = 0;
    for (const char* folder_name : {"rom/data/vehicles", "rom/data/missions/default_mission_locations"})
        for (const auto& file : std::filesystem::directory_iterator(folder_name))
        {
            mm_buffer text;
            if (file.path().extension() != ".xml" || read_file_to_buffer(file.path().c_str(), text))
                continue;
            SCOPED_TRACE(file.path());
            editor.enter({"bench", {}, {60, 60, 60}}, text);
            count += editing::list_components(vehicle()).size() > 1;
            EXPECT_FALSE(find_loose_contact(vehicle()));
            EXPECT_FALSE(find_loose_linked_part(vehicle()));
            EXPECT_FALSE(find_loose_piece(vehicle()));
            EXPECT_FALSE(find_dead_end(vehicle()));
            vehicle().for_each_dynamic_component([](const auto& part)
                                                 { EXPECT_EQ(get_warning(part), "") << part.definition->name; });
        }
    EXPECT_GE(count, 10u);
}

// An engine with all its pipes, a shaft meter, a fuel intake on the same line and a valve between them and the tank.
static vehicle_design make_piped_engine()
{
    vehicle_design design;
    design.add("engine", {}).add("engine_fuel_intake", {-2, -1, 0}).add("shaft_meter", {0, 0, -2});
    design.add("trans_omni", {-2, 0, 0}).add("fluid_valve", {-2, 0, -1}).add("trans_omni", {-2, 0, -2});
    design.add("trans_omni", {-3, 0, -2}).add("fluid_tank_small", {-3, -2, -2}, "fluid_type='1'");
    design.add("fluid_port", {0, 2, 0}).add("trans_omni", {2, 0, -1}).add("fluid_port", {2, 1, -1});
    return design.fill({-1, -1, 2}, {1, -1, 2}, "trans_omni");
}

TEST_F(vehicle_editor, warns_of_an_engine_whose_pipes_lead_nowhere)
{
    get_game_mode_settings().infinite_fuel = false;
    get_game_mode_settings().engine_overheating = get_difficulty_settings().vehicle_damage = true;
    enter(make_piped_engine());
    const auto get_engine_warning = [&] { return get_warning(*get_component(vehicle(), {}).as_dynamic()); };
    const std::string links = get_engine_warning();
    const std::pair<mm_vec3i, const char*> erased[] = {
        {{-2, 0, 0}, "Fuel"},    {{-2, 0, -2}, "Fuel"},   {{-3, -1, -2}, "Fuel"},  {{0, 2, 0}, "Air"},
        {{2, 1, -1}, "Exhaust"}, {{2, 0, -1}, "Exhaust"}, {{0, -1, 2}, "Coolant"}, {{0, 0, -2}, "Drive shaft"}};
    for (const auto& [voxel, port] : erased)
    {
        editor.document.remove_and_record({&get_component(vehicle(), voxel)});
        EXPECT_EQ(get_engine_warning(), links + "\n" + port + " not connected") << voxel.x << voxel.y << voxel.z;
        editor.document.undo();
        EXPECT_EQ(get_engine_warning(), links);
    }
}

TEST_F(vehicle_editor, warns_of_a_drill_whose_hopper_starts_full_of_coal)
{
    const std::string empty = "fill_fraction='0'";
    const struct
    {
        const char* neighbor;
        std::string duct, hopper;
        bool is_warned;
    } cases[] = {{"coal_duct", "", "", true},
                 {"coal_duct", "", empty, false},
                 {"coal_duct", empty, "", false},
                 {"steam_firebox", "", "", false},
                 {"01_block", "", "", false}};
    for (const auto& [neighbor, duct, hopper, is_warned] : cases)
    {
        enter(vehicle_design()
                  .add("mineral_drill", {})
                  .add(neighbor, {1, 0, 0}, duct)
                  .add("coal_hopper", {2, 0, 0}, hopper));
        const std::string warning = get_warning(*get_component(vehicle(), {}).as_dynamic());
        EXPECT_EQ(warning.find("set its Coal Level to 0") != std::string::npos, is_warned)
            << neighbor << duct << hopper;
    }
}

TEST_F(vehicle_editor, warns_of_machinery_that_lacks_a_neighbor)
{
    get_difficulty_settings().vehicle_damage = false; // or it needs coolant
    const mm_vec3i cylinder = {0, 1, 0}, piston = {0, 2, 2};
    const vehicle_design engine = plants::make_modular_engine(), steam_engine = plants::make_steam_engine();
    const struct
    {
        const vehicle_design& design;
        mm_vec3i part, erased;
        const char* missing;
    } cases[] = {{engine, cylinder, {-1, 1, 0}, "Air Intake"},    {engine, cylinder, {1, 1, 0}, "Fuel Intake"},
                 {engine, cylinder, {0, 2, 0}, "Exhaust Outlet"}, {engine, cylinder, {}, "Crankshaft"},
                 {engine, {0, 0, 1}, {0, 0, 2}, "Shaft"},         {steam_engine, piston, {0, 3, 3}, "Shaft"}};
    for (const auto& row : cases)
    {
        enter(row.design);
        const auto get_part_warning = [&] { return get_warning(*get_component(vehicle(), row.part).as_dynamic()); };
        EXPECT_EQ(get_part_warning(), "");
        editor.document.remove_and_record({&get_component(vehicle(), row.erased)});
        EXPECT_EQ(get_part_warning(), std::string(row.missing) + " not connected");
        editor.document.undo();
        EXPECT_EQ(get_part_warning(), "");
    }
}

TEST_F(vehicle_editor, jet_engine_joins_when_built_from_its_exhaust_forward_and_warns_of_a_reversed_part)
{
    get_game_mode_settings().infinite_fuel = true;
    enter(vehicle_design().add("jet_engine_exhaust_basic", {}).turn("1,0,0,0,0,1,0,-1,0")); // blows backward
    const auto get_part = [&](int32_t z) -> auto&
    {
        return *get_component(vehicle(), {0, 0, z}).as_dynamic();
    };
    const auto get_open_ends = [&](int32_t z)
    {
        const std::string warning = get_warning(get_part(z));
        return std::pair(warning.find("Inlet not connected") != warning.npos,
                         warning.find("Outlet not connected") != warning.npos);
    };
    constexpr std::pair joined = {false, false}, no_inlet = {true, false}, no_outlet = {false, true};
    EXPECT_EQ(get_open_ends(0), no_inlet);
    const mm_vec3i forward = get_part(0).rotation * mm_vec3i{0, -1, 0};
    int32_t z = 0;
    for (const char* const part : {"turbine_small", "combustion_chamber", "compressor", "intake_small"})
    {
        editor.placement.choose_definition(*library.find_definition((std::string("jet_engine_") + part).c_str()));
        const mm_vec3i start = {0, 0, z + 3 * forward.z};
        const mm_ray_dir ray = {vehicle().transform * editing::to_meters(start), vec3i_to_vec3(mm_vec3i{} - forward)};
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
        editor.placement.place_click(red_paint);
        EXPECT_EQ(get_open_ends(z), joined) << "behind " << part;
        z += forward.z;
        EXPECT_EQ(get_open_ends(z), z == 4 * forward.z ? joined : no_inlet) << part;
    }

    const int32_t chamber = 2 * forward.z;
    get_part(chamber).rotation = get_part(chamber).rotation * mm_mat3i{{{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}}};
    editor.document.commit();
    EXPECT_EQ(get_open_ends(chamber), (std::pair{true, true}));
    EXPECT_EQ(get_open_ends(chamber - forward.z), no_inlet);
    EXPECT_EQ(get_open_ends(chamber + forward.z), no_outlet);
}

TEST_F(vehicle_editor, parts_with_a_large_joining_face_slide_into_line)
{
    constexpr const char *compressor = "jet_engine_compressor", *chamber = "jet_engine_combustion_chamber";
    const struct
    {
        const char *neighbor, *part;
        mm_vec3i pointed, blocked; // Nothing is blocked at the neighbor itself.
        mm_vec3i placed;
    } cases[] = {{compressor, chamber, {}, {}, {0, 1, 0}},
                 {compressor, chamber, {1, 0, 0}, {}, {0, 1, 0}},
                 {compressor, chamber, {-1, 0, 1}, {}, {0, 1, 0}},
                 {chamber, compressor, {0, 0, -1}, {}, {0, 1, 0}},
                 {"jet_engine_turbine_small", "jet_engine_exhaust_rotating", {1, 0, 1}, {}, {0, 1, 0}},
                 {"connector_large", "connector_large", {1, 0, 1}, {}, {0, 1, 0}},
                 {"connector_hardpoint_a", "connector_hardpoint_b", {0, 0, 2}, {}, {0, 1, 0}},
                 // No room in line.
                 {compressor, chamber, {1, 0, 0}, {-1, 1, 0}, {1, 1, 0}},
                 // It wouldn't be at the block that the player points at, or doesn't join the neighbor.
                 {compressor, "jet_engine_duct_straight", {1, 0, 0}, {}, {1, 1, 0}},
                 {compressor, "fluid_tank_small", {1, 0, 0}, {}, {1, 1, 0}}};
    for (const auto& [neighbor, part, pointed, blocked, placed] : cases)
    {
        vehicle_design design = vehicle_design().add(neighbor, {});
        if (blocked != mm_vec3i{})
            design.add("01_block", blocked);
        enter(design);
        editor.placement.choose_definition(*library.find_definition(part));
        const mm_vec3d eye = vehicle().transform * editing::to_meters(pointed + mm_vec3i{0, 8, 0});
        editor.placement.update_place({editor.document, editor.camera.camera, {eye, {0, -1, 0}}, false}, false, false);
        ASSERT_EQ(editor.placement.ghost_entries.size(), 1u);
        EXPECT_EQ(editor.placement.ghost_entries[0].cell.voxel, placed) << part << " on " << neighbor;
        editor.placement.place_click(red_paint);
        EXPECT_TRUE(vehicle().find_component_at_voxel(placed)) << part;
        EXPECT_EQ(vehicle().bodies.size(), std::string_view(part).starts_with("connector") ? 2u : 1u) << part;
    }
}

TEST_F(vehicle_editor, warns_of_a_gun_whose_drum_holds_another_caliber)
{
    constexpr const char *gun = "weapon_machine_gun", *drum = "weapon_drum", *fitting = "property_ammo_type='6'";
    const auto belt = vehicle_design().add("weapon_belt", {1, 0, 0});
    const struct
    {
        const char* gun;
        vehicle_design feed;
        bool is_wrong;
    } cases[] = {{gun, {}, false},
                 {gun, vehicle_design().add(drum, {1, 0, 0}), true},
                 {gun, vehicle_design().add(drum, {1, 0, 0}, fitting), false},
                 {gun, belt, false},
                 {gun, vehicle_design(belt).add(drum, {2, 0, 0}), true},
                 {gun, vehicle_design(belt).add(drum, {2, 0, 0}).add(drum, {4, 0, 0}, fitting), false},
                 {"weapon_autocannon_light", vehicle_design().add(drum, {1, 0, 0}), false},
                 {"weapon_cannon_battle", vehicle_design().add("weapon_shell_loader", {1, 0, 0}), false},
                 {"weapon_cannon_battle", vehicle_design().add("weapon_shell_loader_artillery", {1, 0, 0}), true}};
    for (const auto& row : cases)
    {
        enter(vehicle_design(row.feed).add(row.gun, {}));
        const std::string warning = get_warning(*get_component(vehicle(), {}).as_dynamic());
        EXPECT_EQ(warning.ends_with("\nAmmunition of another caliber"), row.is_wrong) << warning << " " << &row - cases;
    }
}

TEST_F(vehicle_editor, warns_of_train_wheels_that_will_not_fit_the_track)
{
    const std::pair<const char*, const char*> cases[] = {{"0,0,1,0,-1,0,1,0,0", ""},
                                                         {"-1,0,0,0,-1,0,0,0,1", "Turn its axle across the vehicle"},
                                                         {"0,0,1,0,1,0,-1,0,0", "Mount it upside down"}};
    for (const auto& [rotation, warning] : cases)
    {
        enter(vehicle_design().add("train_wheels", {}).turn(rotation));
        EXPECT_EQ(get_warning(*get_component(vehicle(), {}).as_dynamic()), warning) << rotation;
    }
}

TEST_F(vehicle_editor, warns_of_an_engine_whose_tank_will_hold_something_else)
{
    get_game_mode_settings().infinite_fuel = false;
    enter(make_piped_engine());
    const auto get_engine_warning = [&] { return get_warning(*get_component(vehicle(), {}).as_dynamic()); };
    const std::string links = get_engine_warning();
    auto& tank = get_component<c_scene_vehicle_component_water>(vehicle(), {-3, -2, -2});
    const struct
    {
        e_fluid_type fluid;
        float fill;
        bool is_wrong;
    } cases[] = {{fluid_fresh_water, 1, true}, {fluid_fresh_water, 0, false}, {fluid_jet_fuel, 0.5f, true}};
    for (const auto& row : cases)
    {
        tank.fluid_type = row.fluid;
        tank.fill_fraction = row.fill;
        editor.document.commit();
        EXPECT_EQ(get_engine_warning(), links + (row.is_wrong ? "\nNo diesel in the tank: choose its Fluid Type" : ""));
    }
}

TEST_F(vehicle_editor, warns_of_formulas_and_scripts_that_cannot_run)
{
    using enum e_microprocessor_component_type;
    const mm_string missing = "No formula", wrong = "Invalid formula. Example: x*0.3";
    const std::pair<const char*, mm_string> formulas[] = {
        {"x*0.3", ""}, {"", missing}, {"0.3x", wrong}, {"0,3x", wrong}};
    for (const auto& [formula, warning] : formulas)
    {
        const std::string text = formula;
        const std::string program =
            program_component(c_microprocessor_component_function_1_input, 3, 1, "e='" + text + "'");
        enter(vehicle_design()
                  .add("gate_function", {}, "property_text='" + text + "'")
                  .add("microprocessor", {0, 0, 4}, "",
                       microcontroller_xml(e_test_link::number, e_test_link::number, program, 3)));
        auto& gate = *get_component(vehicle(), {}).as_dynamic();
        gate.notify_link_changed(gate.get_logic_slot(2)->node->position, e_logic_node_type::number, true);
        EXPECT_EQ(get_warning(gate), warning.c_str()) << text;
        EXPECT_EQ(get_warning(*get_component(vehicle(), {0, 0, 4}).as_dynamic()),
                  warning.empty() ? "" : "f(x): " + std::string(warning.c_str()))
            << text;
    }
    for (const bool is_wrong : {false, true})
    {
        enter(
            vehicle_design().add("microprocessor", {}, "",
                                 script_microcontroller_xml(is_wrong ? "function onTick(" : "function onTick() end")));
        EXPECT_EQ(get_warning(*get_component(vehicle(), {}).as_dynamic()), is_wrong ? "Lua Script: Syntax error" : "");
    }
}

TEST_F(vehicle_editor, shows_with_what_a_locker_will_be_stocked)
{
    const auto count_vertices = [&](const char* part)
    {
        enter(vehicle_design().add(part, {}));
        return build_triangle_mesh(vehicle()).vertices.size();
    };
    EXPECT_GT(count_vertices("inventory_equipment_pistol"), count_vertices("inventory_small"));
}

TEST_F(vehicle_editor, exports_a_mesh_that_faces_outward_in_a_right_handed_program)
{
    enter(vehicle_design().fill({}, {4, 0, 0}).add("propeller", {0, 1, 0}));
    ASSERT_TRUE(editor.files.export_mesh(vehicle(), "hull"));
    mm_string text;
    ASSERT_TRUE(files.read_user_text_file("export/hull.ply", text));
    std::istringstream lines(std::string(text.view().substr(text.view().find("end_header") + 10)));
    const auto count = [&](std::string_view element)
    { return std::atoi(text.c_str() + text.view().find(element) + element.size()); };
    struct vertex
    {
        mm_vec3 place, normal;
    };
    std::vector<vertex> vertices(count("element vertex "));
    float left = 0, right = 0;
    for (auto& [p, n] : vertices)
    {
        int color[3];
        lines >> p.x >> p.y >> p.z >> n.x >> n.y >> n.z >> color[0] >> color[1] >> color[2];
        left = std::min(left, p.x), right = std::max(right, p.x);
    }
    EXPECT_LT(left, -1); // the hull extends to the vehicle's left
    EXPECT_LT(right, 0.5f);
    int outward = 0, inward = 0;
    for (int face = count("element face "), size, a, b, c; face > 0 && lines >> size >> a >> b >> c; --face)
    {
        const mm_vec3 front = vec3_cross(vertices[b].place - vertices[a].place, vertices[c].place - vertices[a].place);
        ++(vec3_dot(front, vertices[a].normal) > 0 ? outward : inward);
    }
    EXPECT_GT(outward, 60);
    EXPECT_EQ(inward, 0);
}

TEST_F(vehicle_editor, saves_a_new_part_as_it_saves_it_after_loading)
{
    for (const c_vehicle_component_definition* const definition : library.definitions)
    {
        if (definition->flags & component_flag_is_second_half)
            continue;
        enter(vehicle_design().add("01_block", {}));
        editor.placement.choose_definition(*definition);
        click();
        const mm_string placed = editor.files.write_design(vehicle());
        ASSERT_TRUE(files.write_user_text_file("part.xml", placed));
        editor.load_path = "part.xml";
        editor.handle_action(action::load);
        EXPECT_EQ(editor.files.write_design(vehicle()).view(), placed.view()) << definition->name;
    }
}

TEST_F(vehicle_editor, displays_stand_upright_on_all_walls)
{
    for (const char* const name : {"monitor_1x1", "instrument_panel", "dial", "button_keypad_small", "sign"})
        for (const mm_vec3i& side : {mm_vec3i{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}})
        {
            const auto [x, y, z] = hold_against_block(name, side).columns;
            EXPECT_TRUE(y == side && z == (mm_vec3i{0, 1, 0})) << name;
            EXPECT_TRUE(x == (mm_vec3i{-side.z, 0, side.x})) << name;
        }
}

TEST_F(vehicle_editor, parts_with_a_top_stand_or_hang_the_right_way_at_a_wall)
{
    constexpr mm_vec3i up = {0, 1, 0}, down = {0, -1, 0}, ahead = {0, 0, 1};
    constexpr mm_vec3i away; // from the wall
    const struct
    {
        std::initializer_list<const char*> names;
        mm_vec3i y, z;
    } cases[] = {{{"wheel_medium", "wheel_advanced_3", "wheel_advanced_3_sus", "wheel_tank_drive_1"}, away, up},
                 {{"inventory_outfit_diving", "door_dock_small", "door_manual_small"}, away, up},
                 {{"winch_a"}, away, down},
                 {{"seat", "seat_helm", "seat_bed", "radar", "sonar"}, up, ahead},
                 {{"sensor_radar", "sensor_wind", "sensor_physics", "coal_hopper", "steam_boiler"}, up, ahead},
                 {{"light_search", "button_lever", "door", "hatch", "oil_rig_clamp"}, up, away},
                 {{"ski"}, down, ahead},
                 {{"train_wheels"}, down, {1, 0, 0}}};
    for (const auto& [names, y, z] : cases)
        for (const char* const name : names)
            for (const mm_vec3i& side : {mm_vec3i{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}})
            {
                const mm_mat3i rotation = hold_against_block(name, side);
                EXPECT_TRUE(rotation.columns[1] == (y == away ? side : y)) << name << " at " << side.x << side.z;
                EXPECT_TRUE(rotation.columns[2] == (z == away ? side : z)) << name << " at " << side.x << side.z;
                EXPECT_TRUE(editor.placement.is_ghost_attached(editor.placement.ghost_entries[0])) << name;
                EXPECT_EQ(editor.placement.find_obstacle(false), e_placement_obstacle::none) << name;
            }
}

TEST_F(vehicle_editor, windows_continue_the_wall_and_the_next_pane)
{
    for (const mm_vec3i& side : {mm_vec3i{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}})
    {
        const mm_vec3i post_side = hold_against_block("window", side).columns[2];
        EXPECT_EQ(editing::dot(post_side, side), 0);
        EXPECT_EQ(post_side.y, 0);
        editor.placement.place_click({});
        const mm_ray_dir ray = {vehicle().transform * (editing::to_meters(side) + mm_vec3d{0, 1, 0}), {0, -1, 0}};
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
        EXPECT_TRUE(editor.placement.placement.rotation.columns[2] == post_side) << "on top of the first pane";
    }
}

TEST_F(vehicle_editor, joints_stand_on_their_fixed_half)
{
    uint32_t joints = 0;
    for (const c_vehicle_component_definition* const definition : library.definitions)
    {
        if (!(definition->flags & component_flag_has_second_half))
            continue;
        ++joints;
        for (uint32_t direction = 0; direction < 6; ++direction)
        {
            const mm_vec3i side = voxel_direction_to_vector(direction);
            hold_against_block(definition->name, side);
            EXPECT_TRUE(editor.placement.is_ghost_attached(editor.placement.ghost_entries[0])) << definition->name;
            editor.placement.place_click({});
            ASSERT_EQ(vehicle().bodies.size(), 2u) << definition->name;
            const c_editor_component* const base = vehicle().bodies[0]->find_component_at_voxel(side);
            EXPECT_TRUE(base && base->definition == definition) << definition->name << " at side " << direction;
        }
    }
    EXPECT_GE(joints, 12u);
}

// The mirrored wheel, too, has its mount above the axle and its power input at the shaft.
TEST_F(vehicle_editor, wheels_at_both_ends_of_a_shaft_are_driven_and_stand_on_their_tires)
{
    hold_against_block("wheel_medium", {1, 0, 0}, "trans_omni");
    editor.set_symmetry(1);
    editor.placement.place_click({});
    for (const int32_t side : {1, -1})
    {
        const c_editor_component* const wheel = vehicle().find_component_at_voxel({side, 1, 0});
        ASSERT_TRUE(wheel) << side;
        EXPECT_TRUE(wheel->voxel_position == (mm_vec3i{side, 0, 0}));
        const auto& nodes = wheel->definition->logic_nodes;
        const auto power = std::ranges::find(nodes, e_logic_node_type::power, &c_logic_node_definition::type);
        ASSERT_NE(power, nodes.end());
        EXPECT_TRUE(wheel->rotation * power->get_direction() == (mm_vec3i{-side, 0, 0}));
    }
}

TEST_F(vehicle_editor, fins_and_wing_surfaces_lie_along_the_vehicle)
{
    for (const char* const name : {"rudder", "control_surface_medium"})
        for (const mm_vec3i& side : {mm_vec3i{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}})
        {
            const auto [x, y, z] = hold_against_block(name, side).columns;
            EXPECT_TRUE(y == side && z == (mm_vec3i{0, 0, 1})) << name;
            EXPECT_TRUE(x == (mm_vec3i{side.y, -side.x, 0})) << name;
        }
}

TEST_F(vehicle_editor, rudder_hangs_and_tail_fin_stands_on_a_stern_wall)
{
    for (const int32_t side : {1, -1})
        for (const auto& [name, up] : {std::pair("rudder", -1), {"control_surface_medium", 1}})
        {
            const auto [x, y, z] = hold_against_block(name, {0, 0, side}).columns;
            EXPECT_TRUE(y == (mm_vec3i{0, up, 0}) && z == (mm_vec3i{0, 0, 1})) << name;
            EXPECT_TRUE(x == (mm_vec3i{up, 0, 0})) << name;
        }
}

TEST_F(vehicle_editor, pipe_continues_a_shaft_that_the_last_part_was_held_against)
{
    enter(vehicle_design().add("motor_small", {}));
    const mm_ray_dir ray = {vehicle().transform * mm_vec3d{0, 0, -2}, {0, 0, 1}}; // at the shaft
    for (const char* const name : {"motor_small", "trans_straight"})
    {
        editor.placement.choose_definition(*library.find_definition(name));
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
    }
    EXPECT_EQ(std::abs(editor.placement.placement.rotation.columns[2].z), 1);
}

static bool has_end_toward(const c_editor_placement& placement, const mm_vec3i& side)
{
    return std::ranges::any_of(
        placement.definition->surfaces, [&](const c_vehicle_component_surface& end)
        { return placement.placement.rotation * voxel_direction_to_vector(end.orientation) == side; });
}

TEST_F(vehicle_editor, pipe_continues_the_pipe_that_it_is_placed_on)
{
    enter(vehicle_design().add("trans_omni", {}));
    for (const char* const name : {"trans_straight", "trans_angle", "trans_t", "trans_cross"})
        for (const mm_vec3i& side : {mm_vec3i{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-1, 0, 0}, {0, -1, 0}, {0, 0, -1}})
        {
            editor.placement.choose_definition(*library.find_definition(name));
            const mm_ray_dir ray = {vehicle().transform * vec3d_init_from_vec3(vec3i_to_vec3(side)),
                                    vec3i_to_vec3(mm_vec3i{} - side)};
            editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
            EXPECT_TRUE(has_end_toward(editor.placement, mm_vec3i{} - side))
                << name << " at " << side.x << " " << side.y << " " << side.z;
        }
}

TEST_F(vehicle_editor, pipe_joins_all_neighbors_that_its_ends_can_reach)
{
    const struct
    {
        const char* name;
        std::vector<mm_vec3i> neighbors; // The pointer is on the first one.
    } cases[] = {{"trans_angle", {{0, 0, -1}, {1, 0, 0}}},
                 {"trans_angle", {{1, 0, 0}, {0, 0, -1}}},
                 {"trans_angle", {{-1, 0, 0}, {0, -1, 0}}},
                 {"trans_t", {{0, 1, 0}, {0, 0, 1}, {0, 0, -1}}},
                 {"trans_cross", {{0, 1, 0}, {1, 0, 0}, {-1, 0, 0}}}};
    for (const auto& [name, neighbors] : cases)
    {
        vehicle_design design;
        for (const mm_vec3i& side : neighbors)
            design.add("trans_omni", side);
        enter(design);
        editor.placement.choose_definition(*library.find_definition(name));
        const mm_vec3 forward = vec3i_to_vec3(neighbors[0]);
        const mm_ray_dir ray = {vehicle().transform * vec3d_init_from_vec3(-1.0f * forward), forward};
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
        for (const mm_vec3i& side : neighbors)
            EXPECT_TRUE(has_end_toward(editor.placement, side))
                << name << " " << side.x << " " << side.y << " " << side.z;
    }
}

TEST_F(vehicle_editor, pipe_that_meets_its_neighbor_with_any_end_is_not_turned)
{
    enter(vehicle_design().add("trans_omni", {}));
    editor.placement.choose_definition(*library.find_definition("trans_t"));
    for (const mm_vec3i& side : {mm_vec3i{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}}) // All three ends fit, the stem at the last.
    {
        const mm_ray_dir ray = {vehicle().transform * vec3d_init_from_vec3(vec3i_to_vec3(side)),
                                vec3i_to_vec3(mm_vec3i{} - side)};
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
        EXPECT_TRUE(editor.placement.placement.rotation == mm_mat3i{}) << side.x << " " << side.z;
    }
}

TEST_F(vehicle_editor, finds_the_parts_of_a_component_that_do_not_collide)
{
    const auto place = [&](const char* name, const mm_ray_dir& ray)
    {
        editor.placement.choose_definition(*library.find_definition(name));
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
        editor.placement.place_click(red_paint);
    };
    const mm_ray_dir from_above = {vehicle().transform * mm_vec3d{0, 2, 0}, {0, -1, 0}};
    place("rudder", from_above);
    ASSERT_EQ(count(), 2u);
    editor.set_tool(e_editor_tool::erase);
    point_at({0, 3, 0}, 0); // its blade
    click();
    EXPECT_EQ(count(), 1u);

    place("multibody_door_hinge_a", from_above);
    ASSERT_EQ(count(), 3u);
    place("door_panel_straight", {vehicle().transform * mm_vec3d{0, 0.5, 2}, {0, 0, -1}}); // at the end of the leaf
    ASSERT_EQ(vehicle().bodies.size(), 2u);
    EXPECT_EQ(vehicle().bodies[1]->components.size(), 2u) << "the panel swings with the leaf";
}

TEST_F(vehicle_editor, drag_repeats_what_is_built_in_rows)
{
    for (const auto& [name, across, along, aslant] : {std::tuple("01_block", 3u, 3u, 6u),
                                                      {"float_block", 3u, 3u, 6u},
                                                      {"trans_straight", 1u, 3u, 2u},
                                                      {"trans_omni", 3u, 3u, 3u}, // never an area
                                                      {"ladder", 1u, 3u, 2u},
                                                      {"battery_small", 1u, 1u, 1u}})
        for (const auto& [end, expected] :
             {std::pair(mm_vec3i{2, 1, 0}, across), {mm_vec3i{0, 1, 2}, along}, {mm_vec3i{2, 1, 1}, aslant}})
        {
            enter(vehicle_design().add("01_block", {}));
            editor.placement.choose_definition(*library.find_definition(name));
            point_at({});
            editor.on_mouse_button(0, true);
            point_at(end, 0);
            editor.on_mouse_button(0, false);
            EXPECT_EQ(count() - 1, expected) << name << " to " << end.x << " " << end.z;
        }
}

TEST_F(vehicle_editor, ladder_seen_from_above_is_dragged_down_past_its_wall)
{
    enter(vehicle_design().fill({-4, 0, 0}, {4, 2, 0}));
    editor.placement.choose_definition(*library.find_definition("ladder"));
    editor.camera.current.pitch = editor.camera.target.pitch = 0.9f;
    editor.update();
    const auto point_at_front = [&](int32_t y) // of the wall
    {
        const mm_vec3d place = vehicle().transform * (editing::to_meters({0, y, 0}) + mm_vec3d{0, 0, 0.125});
        const mm_vec2 point = editor.camera.camera.project_to_screen(place);
        editor.on_mouse_move({point.x, -point.y}, {0.1f, 0}, 0);
        editor.update();
    };
    point_at_front(2);
    editor.on_mouse_button(0, true);
    point_at_front(-2);
    EXPECT_FALSE(editor.hovered_component);
    EXPECT_EQ(editor.placement.ghost_entries.size(), 5u);
}

TEST_F(vehicle_editor, roof_drawn_from_above_stays_level_over_an_open_cab)
{
    vehicle_design cab;
    cab.fill({-3, 0, -3}, {3, 0, 3});
    for (const int32_t x : {-3, 3})
        for (const int32_t z : {-3, 3})
            cab.fill({x, 1, z}, {x, 5, z});
    enter(cab);
    const size_t before = count();
    editor.camera.current.pitch = editor.camera.target.pitch = 1.5f;
    editor.update();
    const mm_vec3i start = {-3, 5, -3}, end = {2, 5, 1};
    point_at(start);
    editor.on_mouse_button(0, true);
    point_at(end);
    EXPECT_TRUE(editor.hovered_component) << "the floor is below the roof";
    editor.on_mouse_button(0, false);
    EXPECT_EQ(count() - before, 30u);
    for (int32_t x = start.x; x <= end.x; ++x)
        for (int32_t z = start.z; z <= end.z; ++z)
            EXPECT_TRUE(vehicle().find_component_at_voxel({x, 6, z})) << x << " " << z;
}

TEST_F(vehicle_editor, shift_raises_a_dragged_row_into_a_wall)
{
    for (const mm_vec3i& end : {mm_vec3i{4, 0, 0}, {0, 0, 4}, {-4, 0, 0}, {0, 0, -4}})
        for (const uint32_t symmetry : {0, 1})
        {
            enter(vehicle_design().fill({-14, 0, -14}, {14, 0, 14}));
            editor.set_symmetry(symmetry);
            const size_t deck = count();
            const mm_vec3i start = {6, 0, 0}, top = start + end + mm_vec3i{0, 3, 0};
            point_at(start);
            editor.on_mouse_button(0, true);
            point_at(start + end);
            editor.on_key(key_left_shift, true);
            point_at(top, 0);
            EXPECT_TRUE(editor.hovered_component) << "the deck is behind the wall";
            editor.on_mouse_button(0, false);
            editor.on_key(key_left_shift, false);
            EXPECT_EQ(count() - deck, 15u * (symmetry + 1)) << end.x << " " << end.z;
            EXPECT_TRUE(vehicle().find_component_at_voxel(top));
            editor.document.undo();
            EXPECT_EQ(count(), deck);
        }
}

TEST_F(vehicle_editor, full_disk_keeps_the_old_file_and_the_page)
{
    enter(vehicle_design().fill({}, {0, 4, 20}));
    editor.file_name = "boat";
    editor.handle_action(action::open_save_name);
    editor.handle_action(action::save_as);
    mm_string before, after;
    ASSERT_TRUE(files.read_user_text_file("data/vehicles/boat.xml", before));

    editor.document.remove_and_record({editing::list_components(vehicle())[0]});
    editor.handle_action(action::save_as);
    {
        const full_disk disk;
        editor.handle_action(action::overwrite);
    }
    EXPECT_EQ(editor.page, e_editor_page::confirm_overwrite);
    EXPECT_TRUE(editor.message_title == "SAVE FAILED" && editor.message == "You may be out of disk space.");
    ASSERT_TRUE(files.read_user_text_file("data/vehicles/boat.xml", after));
    EXPECT_EQ(after, before);
    editor.handle_action(action::overwrite);
    ASSERT_TRUE(files.read_user_text_file("data/vehicles/boat.xml", after));
    EXPECT_LT(after.length(), before.length());
}

TEST_F(vehicle_editor, saves_a_vehicle_on_taking_it_from_the_world)
{
    enter(vehicle_design().fill({}, {4, 0, 0}));
    mm_string saved;
    ASSERT_TRUE(files.read_user_text_file("data/vehicles/tmp/autosave.xml", saved));
    EXPECT_EQ(saved, c_editor_files::write_design(vehicle()));
}

TEST_F(vehicle_editor, saves_a_vehicle_that_does_not_fit_before_removing_it)
{
    enter(vehicle_design().fill({}, {32, 0, 0}));
    EXPECT_EQ(editor.page, e_editor_page::load_error);
    EXPECT_FALSE(editor.message.empty()) << "says where the vehicle is";
    EXPECT_EQ(count(), 1u);
    editor.load_path = "data/vehicles/tmp/autosave.xml";
    for (const auto& [size, is_named] : {std::pair(8.0f, false), {10.0f, true}})
    {
        editor.message = "";
        editor.surroundings.workbenches.push_back({"Hangar", {size, size, size}});
        editor.handle_action(action::load);
        EXPECT_EQ(std::string_view(editor.message).find("Hangar") != std::string_view::npos, is_named) << size;
    }
    mat4d_get_translation(editor.document.edit_grid.transform) = {0, 20, 0};
    for (const auto& [is_at_sea, advice] : {std::pair(true, "The Hangar is large enough, but it is at the sea."),
                                            {false, "You can load it at the Yard."}})
    {
        editor.surroundings.workbenches = {{"Hangar", {10, 10, 10}, true}, {"Yard", {10, 10, 10}, is_at_sea}};
        editor.handle_action(action::load);
        EXPECT_NE(std::string_view(editor.message).find(advice), std::string_view::npos) << editor.message.c_str();
    }
    editor.document.edit_grid.size = {10, 10, 10};
    editor.handle_action(action::load);
    EXPECT_EQ(count(), 33u);

    editor.file_name = "row";
    editor.handle_action(action::save_as);
    enter(vehicle_design().fill({}, {32, 0, 0}));
    EXPECT_NE(std::string_view(editor.message).find("load it under its name."), std::string_view::npos)
        << editor.message.c_str(); // the next autosave replaces it
}

TEST_F(vehicle_editor, a_smaller_workbench_starts_without_the_vehicle_of_the_last_visit)
{
    const std::string text = vehicle_design().fill({}, {32, 0, 0}).to_xml();
    editor.enter({"dock", {}, {10, 10, 10}}, mm_buffer(text.data(), text.size()));
    editor.handle_action(action::exit);
    editor.leave();
    editor.enter({"yard", {}, {8, 8, 8}}, {});
    EXPECT_EQ(editor.page, e_editor_page::main) << "the player has loaded nothing";
    EXPECT_EQ(count(), 1u);
    EXPECT_TRUE(editor.has_put_away_vehicle) << "says where the last one is";
    editor.load_path = "data/vehicles/tmp/autosave.xml";
    editor.document.edit_grid.size = {10, 10, 10};
    editor.handle_action(action::load);
    EXPECT_EQ(count(), 33u);
}

TEST_F(vehicle_editor, saves_the_vehicle_that_a_new_or_loaded_one_replaces)
{
    ASSERT_TRUE(files.write_user_text_file("boat.xml", vehicle_design().fill({}, {0, 2, 0}).to_xml()));
    const mm_string autosave = "data/vehicles/tmp/autosave.xml";
    const auto load = [&](const mm_string& path)
    {
        editor.load_path = path;
        editor.handle_action(action::load);
        return count();
    };
    for (const action step : {action::new_vehicle, action::load})
    {
        enter(vehicle_design().fill({}, {4, 0, 0}));
        editor.load_path = "boat.xml";
        {
            const full_disk disk(64);
            editor.handle_action(step);
            EXPECT_EQ(count(), 5u);
            EXPECT_TRUE(editor.message_title == "SAVE FAILED");
        }
        editor.handle_action(step);
        EXPECT_LT(count(), 5u);
        EXPECT_EQ(load(autosave), 5u); // which also saves the vehicle that it replaces
    }
    EXPECT_EQ(load(autosave), 3u);
}

TEST_F(vehicle_editor, says_where_a_vehicle_from_the_world_is_that_another_one_has_replaced)
{
    fill_localization_table(files);
    ASSERT_TRUE(files.write_user_text_file("boat.xml", vehicle_design().fill({}, {0, 2, 0}).to_xml()));
    editor.surroundings.money = 1000000;
    enum e_case
    {
        untouched,
        changed,
        saved
    };
    for (const e_case taken : {untouched, changed, saved})
    {
        enter(vehicle_design().fill({}, {5 + taken, 0, 0}));
        if (taken == changed)
            editor.document.remove_and_record({editing::list_components(vehicle())[0]});
        if (taken == saved)
        {
            editor.file_name = "row";
            editor.handle_action(action::save_as);
        }
        const mm_string design = c_editor_files::write_design(vehicle());
        for (int visit = 0; visit < 2; ++visit)
        {
            editor.load_path = "boat.xml";
            editor.handle_action(action::load);
            EXPECT_TRUE(editor.has_put_away_vehicle);
        }
        editor.handle_action(action::spawn);
        EXPECT_TRUE(editor.wants_to_leave);
        ASSERT_EQ(editor.describe_missing_vehicles().size(), 1u);
        const std::string notice = editor.describe_missing_vehicles()[0].c_str();
        EXPECT_NE(notice.find(taken == saved ? "LOAD, under its name." : "LOAD, Autosaves."), std::string::npos)
            << notice;
        editor.leave();

        uint32_t copies = 0;
        for (uint32_t slot = 0; slot < design_backup_count; ++slot)
        {
            mm_string backup;
            const mm_string path = "data/backups/vehicles/autosave" + mm_string::from_int(slot, "%u") + ".xml";
            copies += files.user_file_exists(path) && files.read_user_text_file(path, backup) && backup == design;
        }
        EXPECT_EQ(copies, taken == saved ? 0u : 1u);
    }

    // The vehicle itself returns to the world, or stays in the editor.
    for (const action way_out : {action::spawn, action::exit})
    {
        enter(vehicle_design().fill({}, {5, 0, 0}));
        editor.handle_action(way_out);
        EXPECT_EQ(editor.describe_missing_vehicles().empty(), way_out == action::spawn);
        editor.leave();
    }
}

TEST_F(vehicle_editor, names_each_vehicle_from_the_world_that_is_not_there_again)
{
    fill_localization_table(files);
    using list = std::vector<std::string>;
    const vehicle_design boat = vehicle_design().fill({}, {3, 0, 0}), car = vehicle_design().fill({}, {5, 0, 0});
    const auto leave = [&]
    {
        list notices;
        for (const mm_string& notice : editor.describe_missing_vehicles())
            notices.emplace_back(notice.view());
        editor.leave();
        return notices;
    };
    const std::string removed = " has been removed and refunded. ", stored = removed + "It is kept: LOAD, Autosaves.",
                      kept = removed + "The workbenches keep it until you spawn it or take another vehicle there.";
    editor.handle_action(action::new_vehicle);
    enter(boat, "Boat");
    EXPECT_EQ(leave(), (list{"\"Boat\"" + kept})) << "the player died";
    enter(car, "Car");
    editor.handle_action(action::exit);
    EXPECT_EQ(leave(), (list{"\"Boat\"" + stored, "\"Car\"" + kept}));
    enter(boat, "Boat");
    editor.handle_action(action::new_vehicle);
    EXPECT_EQ(leave(), (list{"\"Car\"" + stored, "\"Boat\"" + stored}));

    enter(car, "Car");
    enter(boat, "Boat");
    ASSERT_TRUE(files.write_user_text_file("old_car.xml", car.to_xml()));
    editor.load_path = "old_car.xml";
    editor.file_name = "autosave1";
    editor.handle_action(action::load);
    EXPECT_EQ(leave(), (list{"\"Boat\"" + stored, "\"Car\"" + kept}));
}

TEST_F(vehicle_editor, vehicle_from_the_autosaves_keeps_its_name_and_is_not_reported_missing)
{
    fill_localization_table(files);
    editor.surroundings.money = 1000000;
    const auto load = [&](const char* path, const char* name)
    {
        editor.load_path = path;
        editor.file_name = name;
        editor.handle_action(action::load);
    };
    const auto spawn = [&]
    {
        editor.handle_action(action::spawn);
        const std::vector<mm_string> notices = editor.describe_missing_vehicles();
        editor.leave();
        return notices.empty() ? std::string() : notices[0].c_str();
    };
    const vehicle_design car = vehicle_design().fill({}, {5, 0, 0});
    enter(car);
    vehicle().description = "Turn left.";
    editor.file_name = "My & car";
    editor.handle_action(action::save_as);
    editor.handle_action(action::new_vehicle);
    EXPECT_EQ(vehicle().description, "");
    load("data/vehicles/tmp/autosave.xml", "autosave");
    EXPECT_EQ(editor.document.name, "My & car");
    EXPECT_EQ(vehicle().description, "Turn left.");
    EXPECT_EQ(spawn(), "");
    EXPECT_EQ(editor.spawn_request->vehicle_name, "My & car");

    enter(car, "My &amp; car"); // The player takes it back, changes it, and loads its earlier state.
    editor.document.remove_and_record({editing::list_components(vehicle())[0]});
    load("data/vehicles/tmp/autosave.xml", "autosave");
    EXPECT_EQ(count(), 6u);
    EXPECT_EQ(spawn(), "");

    enter(car, "My &amp; car");
    ASSERT_TRUE(files.write_user_text_file("boat.xml", vehicle_design().fill({}, {0, 2, 0}).to_xml()));
    load("boat.xml", "autosave3");
    EXPECT_TRUE(spawn().starts_with("\"My & car\" has been removed and refunded. It is kept"));
    EXPECT_EQ(editor.spawn_request->vehicle_name, c_network_message_client_to_server_request_spawn_vehicle::no_name);
}

TEST_F(vehicle_editor, changes_since_the_last_autosave_survive_a_program_that_dies)
{
    const auto wait = [&]
    {
        for (uint32_t i = 0; i <= c_vehicle_editor::recovery_interval; ++i)
            editor.update();
    };
    const auto count_in = [&](const char* path)
    {
        c_component_count_list overlapping, unknown;
        const auto saved = editor.files.load(path, mm_file_root::user, library, overlapping, unknown);
        return saved ? editing::list_components(*saved).size() : 0;
    };
    const char* const autosave = "data/vehicles/tmp/autosave.xml";
    enter(vehicle_design().fill({}, {7, 0, 0}));
    editor.document.name = "raft";
    const uint32_t first_slot = backup_slot;
    for (uint32_t left = 7; left > 4; --left)
    {
        editor.document.remove_and_record({editing::list_components(vehicle())[0]});
        wait();
    }
    EXPECT_EQ(count_in(autosave), 8u) << "the autosaves keep their interval";
    EXPECT_EQ(backup_slot, first_slot);

    c_vehicle_editor next{library, options, files, backup_slot};
    next.enter({"bench", {}, {8, 8, 8}}, {});
    EXPECT_EQ(count_in(autosave), 5u);
    EXPECT_EQ(next.files.read_name(autosave), "raft");
    EXPECT_EQ(backup_slot, first_slot + 1);
    EXPECT_EQ(count_in(("data/backups/vehicles/autosave" + std::to_string(first_slot) + ".xml").c_str()), 8u);
    next.leave();
    next.enter({"bench", {}, {8, 8, 8}}, {});
    EXPECT_EQ(count_in(autosave), 5u);
}

TEST_F(vehicle_editor, unchanged_vehicles_from_files_or_the_world_push_no_design_out_of_the_autosaves)
{
    const auto load = [&](const char* name, mm_file_root root)
    {
        editor.file_name = name;
        editor.load_path = c_editor_files::get_vehicle_path(name);
        editor.load_root = root;
        editor.handle_action(action::load);
        EXPECT_GT(count(), 2u) << name;
    };
    const auto spawn_and_return = [&]
    {
        editor.surroundings.money = 1000000;
        editor.handle_action(action::spawn);
        editor.leave();
        mm_buffer design;
        ASSERT_TRUE(editor.spawn_request && decompress_buffer(editor.spawn_request->vehicle_data, design));
        c_scene_vehicle spawned(mm_mat4d{});
        spawned.load_for_editing(nullptr, library, design);
        spawned.authors.push_back({1, "Player"}); // as the server does
        const mm_string text = c_editor_files::write_design(spawned);
        editor.enter({"bench", {}, {100, 100, 100}}, mm_buffer(text.data(), text.length()));
    };
    editor.document.edit_grid.size = {100, 100, 100};
    click();
    const mm_string own = c_editor_files::write_design(vehicle());
    for (uint32_t i = 0; i < design_backup_count; ++i)
        for (const char* const example : {"car", "speedboat"})
        {
            load(example, mm_file_root::rom);
            spawn_and_return();
        }
    editor.file_name = "copy";
    editor.handle_action(action::save_as);
    for (uint32_t i = 0; i < design_backup_count; ++i)
    {
        load("copy", mm_file_root::user);
        load("car", mm_file_root::rom);
    }
    EXPECT_EQ(backup_slot, 1u);
    mm_string backup;
    ASSERT_TRUE(files.read_user_text_file("data/backups/vehicles/autosave0.xml", backup));
    EXPECT_EQ(backup, own);

    // The only copy of a deleted save is no longer replaceable.
    load("copy", mm_file_root::user);
    editor.handle_action(action::new_vehicle);
    editor.file_name = "copy";
    editor.handle_action(action::delete_file);
    load("car", mm_file_root::rom);
    EXPECT_EQ(backup_slot, 2u);
}

TEST_F(vehicle_editor, autosaved_example_of_an_earlier_session_takes_no_backup)
{
    const auto load = [&](c_vehicle_editor& session, const char* name)
    {
        session.file_name = name;
        session.load_path = c_editor_files::get_vehicle_path(name);
        session.load_root = mm_file_root::rom;
        session.handle_action(action::load);
    };
    const c_edit_grid bench = {"bench", {}, {100, 100, 100}};
    editor.enter(bench, {});
    load(editor, "car");
    vehicle().authors.push_back({1, "Player"}); // as the server does
    const mm_string car = c_editor_files::write_design(vehicle());
    editor.leave();
    for (int i = 0; i < 2; ++i)
    {
        c_vehicle_editor next{library, options, files, backup_slot};
        next.enter(bench, mm_buffer(car.data(), car.length())); // the player takes it back from the world
        next.leave();
    }
    c_vehicle_editor last{library, options, files, backup_slot};
    last.enter(bench, {});
    load(last, "speedboat");
    last.leave();
    EXPECT_EQ(backup_slot, 0u);

    // The player's own design replaces the example, and is replaced in another session.
    enter(vehicle_design().fill({}, {3, 0, 0}));
    editor.leave();
    c_vehicle_editor after{library, options, files, backup_slot};
    after.enter(bench, {});
    load(after, "car");
    after.leave();
    EXPECT_EQ(backup_slot, 1u);
}

// Players fell into the gap between the dock, 0.5 m beside the start island's berth, and their first boat.
TEST_F(vehicle_editor, example_boats_appear_within_a_step_of_the_dock)
{
    constexpr float berth_width = 7.5f, height_above_sea = 1, step = 0.75f;
    for (const char* const name : {"fishing_boat", "speedboat"})
    {
        editor.enter({"bench", {}, {berth_width, 7.5f, 15}}, {});
        editor.file_name = name;
        editor.load_path = c_editor_files::get_vehicle_path(name);
        editor.load_root = mm_file_root::rom;
        editor.handle_action(action::load);
        const mm_vec3d offset = editor.document.get_vehicle_offset();
        double side = 0;
        for (const c_editor_component* const part : editing::list_components(vehicle()))
        {
            const mm_vec3d place = editing::to_meters(part->voxel_position) + offset;
            if (place.y + height_above_sea > 0.25)
                side = std::max(side, place.x + voxel_size / 2);
        }
        EXPECT_GT(side, berth_width / 2 - step) << name;
        editor.leave();
    }
}

TEST_F(vehicle_editor, vehicles_edited_in_turn_take_one_backup_each)
{
    const auto edit_row = [&](int32_t length)
    {
        enter(vehicle_design().fill({}, {length - 1, 0, 0}));
        editor.leave();
    };
    const auto list_backups = [&]
    {
        std::multiset<size_t> lengths;
        for (uint32_t slot = 0; slot < design_backup_count; ++slot)
        {
            c_component_count_list overlapping, unknown;
            const mm_string path = "data/backups/vehicles/autosave" + mm_string::from_int(slot, "%u") + ".xml";
            if (const auto backup = editor.files.load(path, mm_file_root::user, library, overlapping, unknown))
                lengths.insert(editing::list_components(*backup).size());
        }
        return lengths;
    };
    for (int32_t length = 2; length < 10; ++length)
        edit_row(length);
    for (uint32_t i = 0; i < 3 * design_backup_count; ++i)
        edit_row(i % 2 ? 5 : 8);
    EXPECT_EQ(list_backups(), (std::multiset<size_t>{2, 3, 4, 5, 6, 7, 8, 9}));

    for (int32_t length = 10; length < 18; ++length)
        edit_row(length);
    const std::multiset<size_t> backups = list_backups();
    EXPECT_TRUE(backups.contains(5) && backups.contains(8)) << "the last ones before the seven newest";
}

TEST_F(vehicle_editor, saves_a_vehicle_whose_editing_is_interrupted)
{
    click();
    editor.leave();
    EXPECT_TRUE(files.user_file_exists("data/vehicles/tmp/autosave.xml"));
}

TEST_F(vehicle_editor, names_the_unknown_and_locked_parts_that_it_leaves_out)
{
    fill_localization_table(files);
    library.load_definitions(files); // names the research in this language
    const vehicle_design design = vehicle_design()
                                      .add("01_block", {})
                                      .add("lost", {1, 0, 0})
                                      .add("gone", {2, 0, 0})
                                      .add("lost", {3, 0, 0})
                                      .add("engine_diesel", {0, 5, 0});
    ASSERT_TRUE(files.write_user_text_file("parts.xml", design.to_xml()));
    editor.load_path = "parts.xml";
    get_game_mode_settings().unlock_all_components = false;
    const_cast<c_vehicle_component_definition&>(*library.find_definition("engine_diesel")).unlocked = false;
    for (const bool is_file : {false, true})
    {
        if (is_file)
            editor.handle_action(action::load);
        else
            enter(design);
        EXPECT_EQ(editor.page, e_editor_page::missing_components);
        std::string parts;
        for (const component_with_count& entry : editor.missing_components.entries)
            parts += std::to_string(entry.count) + " " + std::string(entry.name.view()) + ", ";
        EXPECT_EQ(parts, "2 lost, 1 gone, 1 Large Engine (research Shipping), ");
        EXPECT_EQ(count(), 1u);
        editor.handle_action(action::dismiss);
    }
}

TEST_F(vehicle_editor, mirrored_drag_is_one_undo_step)
{
    enter(vehicle_design().fill({-3, 0, 0}, {3, 0, 2}));
    editor.set_symmetry(1);
    drag({1, 0, 0}, {3, 0, 1}, 0.12);
    EXPECT_EQ(count(), 21u + 12);
    EXPECT_TRUE(vehicle().find_component_at_voxel({-3, 1, 1}));
    editor.document.undo();
    EXPECT_EQ(count(), 21u);
}

TEST_F(vehicle_editor, links_toggle_and_survive_a_cut_turn_and_paste)
{
    enter(vehicle_design().add("gate_not", {}).add("gate_not", {3, 0, 0}));
    editor.set_tool(e_editor_tool::logic);
    for (const uint32_t links : {1, 0, 1})
    {
        drag({3, 0, 1}, {}, 0);
        ASSERT_EQ(vehicle().logic_node_links.size(), links);
    }
    editor.grid.fit_to(get_component(vehicle(), {3, 0, 0}), false);
    editor.grid.take(true);
    editor.grid.rotate({{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}}});
    editor.grid.paste();
    ASSERT_EQ(vehicle().logic_node_links.size(), 1u);
    EXPECT_TRUE(vehicle().logic_node_links[0].voxel_pos_1 == (mm_vec3i{2, 0, 0}));
}

TEST_F(vehicle_editor, pasted_links_end_only_at_the_parts_that_they_had)
{
    const auto get_output = [](int32_t x) { return mm_vec3i{x, 0, 0}; }; // also where the gate is
    const auto get_input = [](int32_t x) { return mm_vec3i{x, 0, 1}; };
    const struct
    {
        const char* what;
        bool cuts;
        int32_t shift;
        std::function<void()> edit; // between cutting or copying and pasting
        std::vector<std::pair<mm_vec3i, mm_vec3i>> links;
    } cases[] = {
        {"moved", true, 6, {}, {{get_output(0), get_input(9)}, {get_output(9), get_input(12)}}},
        {"pasted over the linked part", true, -6, {}, {{get_output(-3), get_input(0)}}},
        {"pasted into the linked part's place", true, -3, {}, {{get_output(0), get_input(3)}}},
        {"linked part replaced",
         true,
         6,
         [&]
         {
             const uint32_t body = get_component(vehicle(), {}).body_id;
             editor.document.remove_and_record({&get_component(vehicle(), {})});
             editor.document.record_added({editor.document.add(
                 create_vehicle_component(*library.find_definition("gate_constant_on"), {get_output(0)}, body), {})});
         },
         {{get_output(9), get_input(12)}}},
        {"linked part removed and restored",
         true,
         6,
         [&]
         {
             editor.document.remove_and_record({&get_component(vehicle(), {})});
             editor.document.undo();
         },
         {{get_output(0), get_input(9)}, {get_output(9), get_input(12)}}},
        {"a part left out where another one is",
         false,
         -6,
         [&]
         {
             get_game_mode_settings().unlock_all_components = false;
             const_cast<c_vehicle_component_definition&>(*library.find_definition("gate_and")).unlocked = false;
         },
         {{get_output(0), get_input(3)}, {get_output(3), get_input(6)}}},
    };
    for (const auto& each : cases)
    {
        SCOPED_TRACE(each.what);
        enter(vehicle_design()
                  .add("gate_not", get_output(0))
                  .add("gate_not", get_output(3))
                  .add(each.cuts ? "gate_not" : "gate_and", get_output(6))
                  .link(get_output(0), get_input(3), e_logic_node_type::on_off)
                  .link(get_output(3), get_input(6), e_logic_node_type::on_off));
        ASSERT_EQ(vehicle().logic_node_links.size(), 2u);
        editor.grid.fit_to(get_component(vehicle(), get_output(3)), false);
        editor.grid.fit_to(get_component(vehicle(), get_output(6)), /*keeps_box*/ true);
        editor.grid.take(each.cuts);
        if (each.edit)
            each.edit();
        editor.grid.content_transform = make_translation(editing::to_meters({each.shift, 0, 0}));
        editor.grid.paste();
        std::vector<std::pair<mm_vec3i, mm_vec3i>> links;
        for (const c_vehicle_logic_node_link& link : vehicle().logic_node_links)
            links.emplace_back(link.voxel_pos_0, link.voxel_pos_1);
        EXPECT_TRUE(std::ranges::is_permutation(links, each.links)) << links.size();
        editor.grid.clear();
    }
}

TEST_F(vehicle_editor, microcontroller_that_grows_over_a_linked_part_is_not_linked_to_itself)
{
    const std::string program = microcontroller_xml(e_test_link::on_off, e_test_link::on_off, "", 1);
    const std::string small = "<microprocessor_definition name='Small'><nodes><n id='1'/></nodes>"
                              "</microprocessor_definition>";
    enter(vehicle_design()
              .add("microprocessor", {}, "", small)
              .add("gate_not", {0, 0, 2})
              .turn("-1,0,0,0,1,0,0,0,-1")
              .add("gate_not", {0, 1, 0})
              .add("microprocessor", {4, 0, 0}, "", program)
              .link({}, {0, 0, 1}, e_logic_node_type::on_off)
              .link({}, {0, 1, 1}, e_logic_node_type::on_off));
    ASSERT_EQ(vehicle().logic_node_links.size(), 2u);
    editor.selected_component = editing::get_cell(get_component(vehicle(), {}));
    editor.apply_microcontroller(get_component(vehicle(), {4, 0, 0}).as_microprocessor()->design);
    ASSERT_EQ(get_component(vehicle(), {0, 0, 1}).get_name(), "Test");
    ASSERT_EQ(vehicle().logic_node_links.size(), 1u);
    EXPECT_TRUE(vehicle().logic_node_links[0].voxel_pos_1 == (mm_vec3i{0, 1, 1}));
}

TEST_F(vehicle_editor, nodes_of_a_rocker_are_shown_at_the_halves_that_switch_them)
{
    for (const uint32_t mirror_bits : {0, 1})
    {
        enter(vehicle_design().add("button_rocker", {}).turn("0,0,1,0,1,0,-1,0,0").mirror(mirror_bits));
        c_editor_component& rocker = get_component(vehicle(), {});
        for (uint32_t i = 0; i < 2; ++i)
        {
            const mm_vec3i half =
                rocker.to_definition_voxel(position_to_voxel(editor.logic.get_marker_place(rocker, i)));
            EXPECT_TRUE(half == mm_vec3i{} || half == (mm_vec3i{mirror_bits ? -1 : 1, 0, 0}));
            const mm_string prompt = rocker.as_button()->get_tooltip_text(voxel_to_position(half), 1);
            EXPECT_TRUE(prompt.view().ends_with(get_localised_label("button_rocker", i).view())) << prompt.c_str();
        }
    }
}

TEST_F(vehicle_editor, cancel_abandons_a_drag_and_takes_back_a_paint_stroke)
{
    enter(vehicle_design().fill({-3, 0, 0}, {3, 0, 2}));
    const auto before = describe();
    editor.paint.color = red_paint;
    for (const e_editor_tool tool : {e_editor_tool::place, e_editor_tool::erase, e_editor_tool::paint})
    {
        SCOPED_TRACE(static_cast<uint32_t>(tool));
        editor.set_tool(tool);
        point_at({1, 0, 0});
        editor.on_mouse_button(0, true);
        point_at({3, 0, 1});
        EXPECT_TRUE(editor.cancel());
        EXPECT_FALSE(editor.cancel_drag());
        point_at({2, 0, 1});
        editor.on_mouse_button(0, false);
        EXPECT_EQ(describe(), before);
        drag({1, 0, 0}, {3, 0, 1}, 0.12);
        EXPECT_NE(describe(), before);
        editor.document.undo();
        EXPECT_EQ(describe(), before);
    }
}

TEST_F(vehicle_editor, cancel_drops_the_selection_grid_content_and_undoes_a_cut)
{
    const struct
    {
        const char* what;
        bool cuts, pastes;
        size_t parts_left;
    } cases[] = {
        {"copy", false, false, 2}, {"cut", true, false, 2}, {"pasted cut", true, true, 2}, {"copy", false, true, 3}};
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.what);
        enter(vehicle_design().add("01_block", {}).add("01_block", {1, 0, 0}));
        editor.set_tool(e_editor_tool::selection_grid);
        EXPECT_FALSE(editor.cancel());
        editor.grid.fit_to(get_component(vehicle(), {1, 0, 0}), false);
        const c_voxel_box cells = editor.grid.cells;
        editor.grid.take(row.cuts);
        editor.grid.content_transform.columns[3].xyz = {-0.5, 0, 0};
        if (row.pastes)
            editor.grid.paste();
        EXPECT_TRUE(editor.cancel());
        EXPECT_FALSE(editor.grid.has_content);
        EXPECT_TRUE(editor.grid.cells == cells);
        EXPECT_EQ(count(), row.parts_left);
        EXPECT_EQ(vehicle().find_component_at_voxel({-1, 0, 0}) != nullptr, row.pastes);
        EXPECT_FALSE(editor.cancel());
    }
}

TEST_F(vehicle_editor, cut_parts_that_were_not_pasted_return_to_their_place)
{
    constexpr mm_vec3i left = {0, 1, 0}, right = {1, 1, 0}, other = {-1, 0, 0};
    const auto paste_at = [&](double x)
    {
        editor.grid.content_transform.columns[3].xyz = {x, 0, 0};
        editor.grid.paste();
    };
    const auto add_block = [&](const mm_vec3i& voxel)
    {
        editor.document.record_added(
            {editor.document.add(create_vehicle_component(*library.find_definition("01_block"), {voxel}, 1), {})});
    };
    const auto cancel = [&] { EXPECT_TRUE(editor.cancel()); };
    const auto load_autosave = [&]
    {
        editor.load_path = "data/vehicles/tmp/autosave.xml";
        editor.handle_action(action::load);
    };
    const struct
    {
        const char* description;
        std::function<void()> act, end;
        std::vector<mm_vec3i> parts; // besides the base, afterwards
    } cases[] = {
        {"pasted outside the build area", [&] { paste_at(10); }, cancel, {left, right}},
        {"half of it pasted", [&] { paste_at(3.5); }, cancel, {{14, 1, 0}, right}},
        {"one half pasted after the other",
         [&] { paste_at(3.5), paste_at(1); },
         cancel,
         {{14, 1, 0}, {4, 1, 0}, {5, 1, 0}}},
        {"paste undone", [&] { paste_at(1), editor.document.undo(); }, cancel, {left, right}},
        {"cut undone", [&] { editor.document.undo(); }, cancel, {left, right}},
        {"other part placed", [&] { add_block(other); }, cancel, {left, right, other}},
        {"place taken", [&] { add_block(left); }, cancel, {left, right}},
        {"editor left", [&] { add_block(other); }, [&] { editor.handle_action(action::exit); }, {left, right, other}},
        {"player died", [&] { add_block(other); }, [&] { editor.leave(); }, {left, right, other}},
        {"new vehicle, then back",
         [] {},
         [&] { editor.handle_action(action::new_vehicle), load_autosave(); },
         {left, right}},
        {"another loaded, then back", [] {}, [&] { load_autosave(), load_autosave(); }, {left, right}},
    };
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.description);
        enter(vehicle_design()
                  .add("gate_not", {})
                  .add("01_block", {1, 0, 0})
                  .add("01_block", left)
                  .add("gate_not", right)
                  .link({0, 0, 1}, right, e_logic_node_type::on_off));
        ASSERT_EQ(vehicle().logic_node_links.size(), 1u);
        editor.set_tool(e_editor_tool::selection_grid);
        editor.grid.fit_to(get_component(vehicle(), left), false);
        editor.grid.fit_to(get_component(vehicle(), right), true);
        editor.grid.take(/*cuts*/ true);
        ASSERT_EQ(count(), 2u);
        row.act();
        row.end();
        EXPECT_EQ(count(), 2 + row.parts.size());
        for (const mm_vec3i& voxel : row.parts)
            EXPECT_TRUE(vehicle().find_component_at_voxel(voxel)) << voxel.x << voxel.y << voxel.z;
        EXPECT_EQ(vehicle().logic_node_links.size(), 1u);
        editor.grid.clear();
    }
}

TEST_F(vehicle_editor, cancel_returns_what_a_gizmo_has_dragged)
{
    using enum e_editor_tool;
    c_vehicle_editor_gizmos gizmos(editor);
    editor.document.symmetry.is_widget_visible = true;
    c_selection_grid& grid = editor.grid;
    const std::tuple<const char*, e_editor_tool, std::function<void()>, std::function<mm_vec3d()>> cases[] = {
        {"vehicle", move, [] {}, [&] { return editor.document.get_vehicle_offset(); }},
        {"symmetry plane", place, [&] { editor.set_symmetry(1); },
         [&] { return mat4d_get_translation(editor.document.symmetry.transform); }},
        {"grid", selection_grid, [] {}, [&] { return mat4d_get_translation(grid.transform); }},
        {"grid's size", selection_grid, [&] { grid.is_resizing = true; }, [&] { return grid.box.max - grid.box.min; }},
        {"copy", selection_grid, [&] { grid.take(false); },
         [&] { return mat4d_get_translation(grid.content_transform); }}};
    for (const auto& [what, tool, prepare, get_value] : cases)
    {
        SCOPED_TRACE(what);
        editor.set_tool(tool);
        prepare();
        const mm_vec3d start = get_value();
        const auto is_hovered = [&]
        {
            return gizmos.vehicle_widget.is_hovered() || gizmos.symmetry_widget.is_hovered() ||
                   gizmos.grid_widget.is_hovered() || gizmos.box_widget.is_hovered();
        };
        mm_vec2 pointer = {-1, -1};
        for (; !is_hovered() && pointer.y < 1;
             pointer = pointer.x < 1 ? mm_vec2{pointer.x + 0.01f, pointer.y} : mm_vec2{-1, pointer.y + 0.01f})
            gizmos.on_mouse_move(pointer);
        ASSERT_TRUE(gizmos.on_mouse_button(pointer, 0, true));
        gizmos.on_mouse_move(pointer * 3);
        EXPECT_GT(vec3d_distance(get_value(), start), 0.1);
        EXPECT_TRUE(gizmos.cancel_drag());
        EXPECT_LT(vec3d_distance(get_value(), start), 1e-6);
        EXPECT_FALSE(gizmos.cancel_drag());
        gizmos = c_vehicle_editor_gizmos(editor);
    }
}

TEST_F(vehicle_editor, warns_of_a_gearbox_whose_ratios_are_the_same)
{
    const struct
    {
        const char* ratios;
        bool is_driven, is_shifted, is_useless;
    } cases[] = {{"", true, false, true},
                 {"", true, true, true},
                 {"", false, true, false}, // Its open ends come first.
                 {"gear_ratio_2='10'", true, true, false},
                 {"gear_ratio_1='7'", true, false, false},
                 {"gear_ratio_1='7' gear_ratio_2='7'", true, false, false},
                 {"gear_ratio_1='7' gear_ratio_2='7'", true, true, true}};
    for (const auto& row : cases)
    {
        vehicle_design design;
        design.add("gearbox", {}, row.ratios).add("shaft_meter", {0, 0, 1}).add("gate_constant_on", {1, 0, 0});
        if (row.is_driven)
            design.add("shaft_meter", {0, 0, -1});
        if (row.is_shifted)
            design.link({1, 0, 0}, {}, e_logic_node_type::on_off);
        enter(design);
        const std::string warning = get_warning(*get_component(vehicle(), {}).as_dynamic());
        EXPECT_EQ(warning.starts_with("Both ratios are the same"), row.is_useless) << warning << " " << &row - cases;
    }
}

TEST_F(vehicle_editor, warns_of_a_gearbox_that_is_driven_at_its_output)
{
    constexpr const char *crank = "hand_crank", *generator = "generator_small";
    constexpr const char *to_back = "-1,0,0,0,1,0,0,0,-1", *down_to_back = "1,0,0,0,0,-1,0,1,0";
    const struct
    {
        const char *at_input, *at_output, *ratios;
        bool is_warned;
    } cases[] = {{generator, crank, "gear_ratio_1='7'", true},
                 {generator, crank, "gear_ratio_2='2'", true},
                 {crank, generator, "gear_ratio_1='7'", false},
                 {generator, crank, "gear_ratio_2='10'", false}, // Reverse 1:1 is the same both ways.
                 {crank, crank, "gear_ratio_1='7'", false},
                 {generator, generator, "gear_ratio_1='7'", false},
                 {"connector_large", crank, "gear_ratio_1='7'", false}}; // An engine may dock there.
    for (const auto& row : cases)
        for (const bool has_clutch : {false, true})
        {
            vehicle_design design = vehicle_design().add("gearbox", {}, row.ratios).add(row.at_input, {0, 0, -1});
            design.turn(std::string_view(row.at_input) == "connector_large" ? down_to_back : to_back);
            if (has_clutch)
                design.add("clutch", {0, 0, 1});
            enter(design.add(row.at_output, {0, 0, has_clutch ? 2 : 1}));
            const std::string warning = get_warning(*get_component(vehicle(), {}).as_dynamic());
            EXPECT_EQ(warning.find("the other way around") != std::string::npos, row.is_warned)
                << row.at_input << " " << row.at_output << " " << row.ratios << " " << warning;
            EXPECT_EQ(warning.find("not connected"), std::string::npos) << row.at_input;
        }
}

TEST_F(vehicle_editor, warns_of_a_clamp_whose_limits_are_the_same)
{
    for (const bool is_useless : {true, false})
    {
        enter(vehicle_design()
                  .add("gate_clamp", {}, "", is_useless ? "" : R"(<max_threshold text="1" value="1"/>)")
                  .add("gate_constant_number", {3, 0, 0})
                  .link({3, 0, 0}, {0, 0, 1}, e_logic_node_type::number));
        EXPECT_EQ(get_warning(*get_component(vehicle(), {}).as_dynamic()),
                  is_useless ? "Its output never changes: Min Value and Max Value are the same" : "");
    }
}

TEST_F(vehicle_editor, links_can_be_undone)
{
    enter(vehicle_design().add("gate_not", {}).add("gate_not", {3, 0, 0}).add("gate_not", {6, 0, 0}));
    editor.set_tool(e_editor_tool::logic);
    std::vector<std::vector<int32_t>> steps; // the x of the outputs that are linked
    const auto expect_step = [&](size_t step)
    {
        std::vector<int32_t> sources;
        for (const c_vehicle_logic_node_link& link : vehicle().logic_node_links)
            sources.push_back(link.voxel_pos_0.x);
        if (step == steps.size())
            steps.push_back(sources);
        EXPECT_EQ(sources, steps[step]) << step;
    };
    expect_step(0);
    const int32_t outputs[] = {3, 6, 6}; // The second takes the input of the first, the third removes it.
    for (size_t i = 0; i < std::size(outputs); ++i)
    {
        drag({0, 0, 1}, {outputs[i], 0, 0}, 0);
        expect_step(i + 1);
    }
    ASSERT_EQ(steps, (std::vector<std::vector<int32_t>>{{}, {3}, {6}, {}}));
    for (const size_t step : {2, 1, 0})
        editor.handle_action(action::undo), expect_step(step);
    EXPECT_FALSE(editor.document.history.can_undo());
    for (const size_t step : {1, 2, 3})
        editor.handle_action(action::redo), expect_step(step);
}

TEST_F(vehicle_editor, replacing_parts_is_one_undo_step)
{
    enter(vehicle_design().add("microprocessor", {}).add("01_block", {0, 0, 4}));
    const auto first = describe();
    const auto expect_one_step = [&]
    {
        const auto changed = describe();
        EXPECT_FALSE(changed == first);
        editor.handle_action(action::undo);
        EXPECT_TRUE(describe() == first);
        editor.handle_action(action::redo);
        EXPECT_TRUE(describe() == changed);
        editor.handle_action(action::undo);
    };
    editor.selected_component = editing::get_cell(get_component(vehicle(), {}));
    c_microprocessor_definition design;
    design.name = "Other";
    editor.apply_microcontroller(design);
    expect_one_step();

    editor.grid.fit_to(get_component(vehicle(), {0, 0, 4}), false);
    editor.grid.take(false);
    editor.grid.content_transform.columns[3].xyz = {0, 0, -1};
    editor.grid.paste();
    editor.grid.clear();
    expect_one_step();
}

TEST_F(vehicle_editor, undoing_a_paste_restores_the_link_that_it_replaced)
{
    enter(vehicle_design().add("gate_not", {}).add("gate_not", {3, 0, 0}).add("gate_not", {6, 0, 0}));
    const auto get_source = [&]
    { return vehicle().logic_node_links.empty() ? 0 : vehicle().logic_node_links[0].voxel_pos_0.x; };
    editor.set_tool(e_editor_tool::logic);
    drag({0, 0, 1}, {3, 0, 0}, 0);
    ASSERT_EQ(get_source(), 3);
    editor.grid.fit_to(get_component(vehicle(), {3, 0, 0}), false);
    editor.grid.take(/*cuts*/ true);
    drag({0, 0, 1}, {6, 0, 0}, 0);
    ASSERT_EQ(get_source(), 6);
    editor.grid.paste();
    ASSERT_EQ(get_source(), 3);
    editor.handle_action(action::undo);
    EXPECT_EQ(get_source(), 6);
    EXPECT_FALSE(vehicle().find_component_at_voxel({3, 0, 0}));
    editor.handle_action(action::redo);
    EXPECT_EQ(get_source(), 3);
}

TEST_F(vehicle_editor, pasted_parts_join_what_they_touch_and_only_joined_parts_are_linked)
{
    const auto paste_at = [&](double x)
    {
        editor.grid.content_transform.columns[3].xyz = {x, 0, 0};
        editor.grid.paste();
        editor.grid.clear();
    };
    enter(vehicle_design().fill({}, {4, 0, 0}).add("gate_not", {0, 1, 0}));
    editor.placement.choose_definition(*library.find_definition("multibody_pivot_a"));
    click({2, 0, 0});
    const size_t body_count = vehicle().bodies.size();
    ASSERT_EQ(body_count, 2u);
    editor.grid.fit_to(get_component(vehicle(), {0, 1, 0}), false);
    editor.grid.take(false);
    paste_at(0.25);
    EXPECT_EQ(vehicle().bodies.size(), body_count);
    EXPECT_EQ(get_component(vehicle(), {1, 1, 0}).body, get_component(vehicle(), {}).body);
    editor.document.undo();
    EXPECT_EQ(vehicle().find_component_at_voxel({1, 1, 0}), nullptr);

    // The moving half of a pasted joint stays a body of its own.
    editor.grid.fit_to(get_component(vehicle(), {2, 1, 0}), false);
    editor.grid.take(false);
    paste_at(0.5);
    EXPECT_EQ(vehicle().bodies.size(), body_count + 1);

    editor.grid.fit_to(get_component(vehicle(), {0, 1, 0}), false);
    editor.grid.take(false);
    paste_at(-1);
    EXPECT_EQ(vehicle().bodies.size(), body_count + 2);
    editor.set_tool(e_editor_tool::logic);
    drag({0, 1, 1}, {-4, 1, 0}, 0);
    EXPECT_EQ(vehicle().logic_node_links.size(), 0u);
}

TEST_F(vehicle_editor, block_that_bridges_a_pasted_piece_joins_it)
{
    enter(vehicle_design().fill({}, {4, 0, 0}).add("01_block", {4, 1, 0}));
    editor.grid.fit_to(get_component(vehicle(), {4, 1, 0}), false);
    editor.grid.take(/*cuts*/ true);
    editor.grid.content_transform.columns[3].xyz = {0.25, 0, 0};
    editor.grid.paste();
    editor.grid.clear();
    ASSERT_EQ(vehicle().bodies.size(), 2u);
    const auto apart = describe();
    click({4, 0, 0});
    EXPECT_EQ(vehicle().bodies.size(), 1u);
    const auto joined = describe();
    editor.document.undo();
    EXPECT_TRUE(describe() == apart);
    editor.document.redo();
    EXPECT_TRUE(describe() == joined);
}

TEST_F(vehicle_editor, bodies_that_a_block_touches_stay_apart_if_joints_or_couplings_hold_them)
{
    constexpr const char *upright = "1,0,0,0,1,0,0,0,1", *upside_down = "-1,0,0,0,-1,0,0,0,1";
    const vehicle_design deck = vehicle_design().fill({}, {3, 0, 0});
    const struct
    {
        const char *description, *holder, *held, *rotation;
        bool is_own_piece, is_loose;
    } cases[] = {{"turntable", "multibody_pivot_a", "multibody_pivot_b", upright, false, false},
                 {"bomb", "connector_hardpoint_a", "connector_hardpoint_b", upside_down, false, false},
                 {"load of a magnet", "magall", "01_block", upright, false, false},
                 {"moored boat", "rope_hook", "rope_hook", upside_down, false, false},
                 {"arm of another piece", "multibody_pivot_a", "multibody_pivot_b", upright, true, true}};
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.description);
        vehicle_design design = deck;
        if (row.is_own_piece)
            design.next_body();
        design.add(row.holder, {5, 1, 0}).next_body().add(row.held, {5, 2, 0}).turn(row.rotation);
        design.link({5, 1, 0}, {5, 2, 0}, e_logic_node_type::rope); // only rope hooks keep it
        enter(design.fill({2, 2, 0}, {4, 2, 0}));                   // one block above the deck
        const size_t count = vehicle().bodies.size();
        EXPECT_FALSE(find_loose_contact(vehicle()));
        editor.document.record_added(
            {editor.document.add(create_vehicle_component(*library.find_definition("01_block"), {{2, 1, 0}}, 1), {})});
        EXPECT_EQ(vehicle().bodies.size(), count);
        EXPECT_EQ(find_loose_contact(vehicle()).has_value(), row.is_loose);
    }
}

TEST_F(vehicle_editor, piece_that_hangs_free_is_noticed)
{
    constexpr const char *upright = "1,0,0,0,1,0,0,0,1", *upside_down = "-1,0,0,0,-1,0,0,0,1";
    const struct
    {
        const char *description, *holder, *held, *rotation;
        bool is_linked, is_loose;
    } cases[] = {{"linked piece", "01_block", "01_block", upright, true, true},
                 {"cargo", "01_block", "01_block", upright, false, false},
                 {"turntable", "multibody_pivot_a", "multibody_pivot_b", upright, true, false},
                 {"bomb", "connector_hardpoint_a", "connector_hardpoint_b", upside_down, true, false},
                 {"moored boat", "rope_hook", "rope_hook", upside_down, true, false}};
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.description);
        vehicle_design design =
            vehicle_design().fill({}, {4, 0, 0}).add("gate_not", {0, 1, 0}).add(row.holder, {5, 1, 0});
        const int32_t gap = std::string_view(row.held) == "01_block";
        design.next_body().add(row.held, {5, 2 + gap, 0}).turn(row.rotation).fill({2, 3 + gap, 0}, {5, 3 + gap, 0});
        design.add("gate_not", {2, 4 + gap, 0}).link({5, 1, 0}, {5, 2, 0}, e_logic_node_type::rope);
        if (row.is_linked)
            design.link({0, 1, 0}, {2, 4 + gap, 1}, e_logic_node_type::on_off);
        enter(design);
        ASSERT_EQ(vehicle().bodies.size(), 2u);
        EXPECT_FALSE(find_loose_contact(vehicle()));
        const c_editor_component* const end =
            vehicle().find_component_at_voxel({2, 4 + gap, 0}); // of the smaller piece
        EXPECT_EQ(find_loose_linked_part(vehicle()), row.is_loose ? end : nullptr);
        const std::optional<c_loose_piece> piece = find_loose_piece(vehicle());
        ASSERT_EQ(piece.has_value(), gap == 1);
        if (piece)
        {
            EXPECT_EQ(piece->part, end) << "more telling than a block";
            EXPECT_EQ(piece->part_count, 6u);
            EXPECT_FALSE(piece->is_uniform);
        }
    }
}

TEST_F(vehicle_editor, largest_piece_is_never_loose)
{
    for (const char* const part : {"rope_hook", "seat"})
    {
        enter(vehicle_design().fill({}, {8, 0, 0}).next_body().fill({0, 3, 0}, {1, 3, 0}).add(part, {0, 4, 0}));
        ASSERT_EQ(vehicle().bodies.size(), 2u);
        EXPECT_FALSE(find_loose_piece(vehicle())) << part;
    }
}

TEST_F(vehicle_editor, line_that_ends_at_a_closed_side_is_noticed)
{
    // A crank's shaft faces -z, straight pipes lie along z, and a T-piece opens to both sides and to -z.
    constexpr const char *to_front = "1,0,0,0,1,0,0,0,1", *to_back = "-1,0,0,0,1,0,0,0,-1",
                         *to_left = "0,0,1,0,1,0,-1,0,0",   // turns -z to +x
                             *away = "0,1,0,0,0,-1,-1,0,0"; // ends at +x, -y and +y
    constexpr mm_vec3i junction = {0, 0, 3};
    const struct
    {
        const char *description, *source, *part, *rotation, *end;
        bool is_noticed, can_turn;
    } cases[] = {
        {"T-piece that opens to the other side", "hand_crank", "trans_t", to_left, "trans_straight", true, true},
        {"T-piece that joins none", "hand_crank", "trans_t", away, "trans_straight", true, true},
        {"junction that joins all", "hand_crank", "trans_omni", to_front, "trans_straight", false, false},
        {"shaft that passes", "hand_crank", "trans_straight", to_front, "trans_straight", true, false},
        {"gearbox beside the shaft", "01_block", "gearbox", to_front, "trans_straight", true, false},
        {"T-piece without a pipe before it", "hand_crank", "trans_t", to_left, "hand_crank", true, true},
        {"passing shaft without a pipe before it", "hand_crank", "trans_straight", to_front, "hand_crank", false,
         false},
        {"pipe of another kind", "fluid_valve", "trans_t", to_left, "trans_straight", false, false},
        {"pipe that leads nowhere itself", "01_block", "trans_t", to_left, "trans_straight", false, false},
        {"block", "hand_crank", "01_block", to_front, "trans_straight", false, false},
        {"battery", "hand_crank", "battery_small", to_front, "trans_straight", false, false}};
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.description);
        const bool has_pipe = std::string_view(row.end) == "trans_straight";
        vehicle_design design = vehicle_design().add(row.source, {0, 0, 4}).add(row.part, junction).turn(row.rotation);
        design.add(row.source, {0, 0, 2}).turn(to_back).add(row.end, {-1, 0, 3}).turn(to_left);
        if (has_pipe)
            design.add("hand_crank", {-2, 0, 3}).turn(to_left);
        enter(design);
        const std::optional<c_dead_end> found = find_dead_end(vehicle());
        ASSERT_EQ(found.has_value(), row.is_noticed);
        if (!found)
            continue;
        EXPECT_EQ(found->part->definition->name, "hand_crank");
        EXPECT_EQ(found->obstacle->voxel_position, junction);
        EXPECT_EQ(found->can_turn, row.can_turn);
        if (!row.can_turn)
            continue;
        editor.document.remove_and_record({&get_component(vehicle(), junction)});
        editor.placement.choose_definition(*library.find_definition(row.part));
        const mm_vec3d face = vehicle().transform * (editing::to_meters(junction) + mm_vec3d{0, 0, 0.125});
        const mm_ray_dir ray = {face + mm_vec3d{0, 1, -0.2}, {0, -1, 0.2f}};
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
        editor.placement.place_click(red_paint);
        EXPECT_TRUE(vehicle().find_component_at_voxel(junction));
        EXPECT_FALSE(find_dead_end(vehicle())) << "placed again, it turns to its neighbors";
    }
}

TEST_F(vehicle_editor, connectors_placed_or_pasted_face_to_face_couple_two_bodies)
{
    const struct
    {
        const char *first, *second;
        mm_vec3i place, partner;
    } cases[] = {{"connector_hardpoint_a", "connector_hardpoint_b", {0, 1, 0}, {0, 2, 0}},
                 {"connector_hardpoint_b", "connector_hardpoint_a", {0, 1, 0}, {0, 2, 0}},
                 {"connector_electric", "connector_electric", {0, 2, 0}, {0, 3, 0}},
                 {"connector_slider_track", "connector_slider_gripper", {0, 1, 0}, {0, 2, 0}}};
    for (const auto& [first, second, place, partner] : cases)
    {
        SCOPED_TRACE(second);
        enter(vehicle_design().add("01_block", {}).add(first, place));
        editor.placement.choose_definition(*library.find_definition(second));
        click(place);
        editor.grid.fit_to(get_component(vehicle(), partner), false);
        for (const bool is_pasted : {false, true})
        {
            if (is_pasted)
            {
                editor.grid.take(/*cuts*/ true);
                editor.grid.paste();
                editor.grid.clear();
            }
            ASSERT_EQ(vehicle().bodies.size(), 2u) << is_pasted;
            vehicle_rig rig;
            const c_scene_vehicle& spawned =
                rig.spawn(std::string(c_editor_files::write_design(vehicle()).c_str()), {});
            rig.tick(3);
            EXPECT_TRUE(get_component<c_scene_vehicle_component_connector>(spawned, partner).partner) << is_pasted;
        }
    }
    // Turned away from its partner, a connector is a part like any other.
    enter(vehicle_design().add("01_block", {}).add("connector_hardpoint_a", {0, 1, 0}));
    editor.placement.choose_definition(*library.find_definition("connector_hardpoint_b"));
    point_at({0, 1, 0});
    editor.placement.flip(1);
    click();
    EXPECT_EQ(vehicle().bodies.size(), 1u);
}

TEST_F(vehicle_editor, machinery_couples_with_the_part_that_it_is_placed_on)
{
    const struct
    {
        const char *neighbor, *part;
        mm_vec3i side;
    } cases[] = {
        {"engine_crankshaft", "engine_crankshaft", {0, 0, 1}}, {"engine_crankshaft", "engine_starter", {0, 0, -1}},
        {"engine_crankshaft", "engine_drive", {0, 0, 1}},      {"engine_crankshaft", "engine_drive", {0, 0, -1}},
        {"engine_crankshaft", "engine_cylinder", {0, 1, 0}},   {"engine_cylinder", "engine_cylinder", {1, 0, 0}},
        {"engine_cylinder", "engine_air_intake", {1, 0, 0}},   {"coal_duct", "steam_firebox", {-1, 0, 0}},
        {"rocket_booster", "rocket_fuel", {0, 1, 0}}};
    for (const auto& [neighbor, part, side] : cases)
    {
        std::string rotation;
        for (const mm_vec3i& axis : hold_against_block(part, side, neighbor).columns)
            for (const int32_t number : {axis.x, axis.y, axis.z})
                rotation += (rotation.empty() ? "" : ",") + std::to_string(number);
        vehicle_rig rig;
        const c_scene_vehicle& spawned = rig.spawn(vehicle_design().add(neighbor, {}).add(part, side).turn(rotation));
        auto& placed = get_component<c_scene_vehicle_component_dynamic_base>(spawned, side);
        bool is_coupled = false;
        for (uint32_t i = 0; i < placed.get_coupling_slot_count(); ++i)
            is_coupled |= placed.get_coupling_slot(i)->partner != nullptr;
        EXPECT_TRUE(is_coupled) << part << " on " << neighbor << ", turned to " << rotation;
    }
}

TEST_F(vehicle_editor, port_of_a_new_part_meets_the_port_that_it_is_placed_on)
{
    constexpr auto power = e_logic_node_type::power, fluid = e_logic_node_type::fluid;
    const struct
    {
        const char *neighbor, *part, *port;
        mm_vec3i side;
        e_logic_node_type type;
    } cases[] = {{"motor_small", "gearbox", "Input", {0, 0, -1}, power},
                 {"gearbox", "clutch", "Input", {0, 0, 1}, power},
                 {"gearbox", "clutch", "Output", {0, 0, -1}, power},
                 {"gearbox", "propeller", "Power", {0, 0, 1}, power},
                 {"steam_turbine", "fluid_pump", "Inlet", {0, -1, 0}, fluid},
                 {"fluid_pump", "steam_turbine", "Exhaust", {0, 0, -1}, fluid},
                 {"fluid_pump", "fluid_port", "Fluid", {0, 0, -1}, fluid}};
    for (const auto& [neighbor, part, port, side, type] : cases)
    {
        const mm_mat3i rotation = hold_against_block(part, side, neighbor);
        const auto faces_neighbor = [&](const c_logic_node_definition& node)
        { return node.type == type && node.label == port && rotation * node.get_direction() == mm_vec3i{} - side; };
        EXPECT_TRUE(std::ranges::any_of(library.find_definition(part)->logic_nodes, faces_neighbor))
            << part << " on " << neighbor << " at z " << side.z;
    }
    for (const char* const heavy : {"engine", "steam_boiler", "fluid_tank_medium"})
        EXPECT_TRUE(hold_against_block(heavy, {0, 1, 0}, "trans_omni") == mm_mat3i{}) << heavy << " stands upright";
}

TEST_F(vehicle_editor, part_that_continues_a_line_has_its_input_toward_the_source)
{
    constexpr mm_mat3i quarter_turn = {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}};
    const auto place_on_deck = [&](const char* part, const mm_vec3i& voxel, bool is_turned = false)
    {
        editor.placement.choose_definition(*library.find_definition(part));
        const mm_ray_dir ray = {vehicle().transform * (editing::to_meters(voxel) + mm_vec3d{0, 1, 0}), {0, -1, 0}};
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
        if (is_turned)
            editor.placement.rotate(quarter_turn);
        editor.placement.place_click(red_paint);
    };
    const auto is_port = [](const c_logic_node_definition& node, e_logic_node_mode mode)
    { return node.mode == mode && (node.type == e_logic_node_type::power || node.type == e_logic_node_type::fluid); };
    const struct
    {
        const char *source, *part;
        int32_t pipes; // between them
    } cases[] = {{"motor_large", "gearbox", 0},
                 {"motor_large", "clutch", 2},
                 {"motor_small", "shaft_meter", 1},
                 {"fluid_pump", "fluid_valve", 1},
                 {"fluid_pump", "fluid_pump", 0}};
    for (const auto& [source, part, pipes] : cases)
        for (const bool is_turned : {false, true})
            for (const bool is_in_gap : {false, true})
            {
                enter(vehicle_design().fill({-12, -1, -6}, {12, -1, 6}));
                editor.set_symmetry(1);
                place_on_deck(source, {6, 0, 0}, is_turned);
                const c_editor_component* const driver = vehicle().find_component_at_voxel({6, 0, 0});
                ASSERT_TRUE(driver);
                const auto outlet =
                    std::ranges::find_if(driver->definition->logic_nodes, [&](const c_logic_node_definition& node)
                                         { return is_port(node, e_logic_node_mode::output); });
                const mm_vec3i step = driver->rotation * outlet->get_direction();
                mm_vec3i voxel = driver->to_body_voxel(outlet->position) + step;
                for (int32_t i = 0; i < pipes; ++i, voxel += step)
                    place_on_deck("trans_omni", voxel);
                if (is_in_gap)
                    place_on_deck("trans_omni", voxel + editing::scaled(step, 1 + (part == std::string("fluid_pump"))));
                place_on_deck(part, voxel);
                for (const mm_vec3i& side : {mm_vec3i{1, 1, 1}, {-1, 1, 1}})
                {
                    const c_editor_component* const placed = vehicle().find_component_at_voxel(voxel * side);
                    ASSERT_TRUE(placed);
                    const auto faces_source = [&](const c_logic_node_definition& node)
                    {
                        return is_port(node, e_logic_node_mode::input) &&
                               placed->to_body_voxel(node.position) + placed->rotation * node.get_direction() ==
                                   (voxel - step) * side;
                    };
                    EXPECT_TRUE(std::ranges::any_of(placed->definition->logic_nodes, faces_source))
                        << part << " behind " << source << is_turned << is_in_gap << " at x " << side.x;
                    EXPECT_EQ(editor.placement.list_shown_ports(*placed).size(), is_in_gap ? 2u : 1u) << part;
                }
            }
}

TEST_F(vehicle_editor, part_behind_a_two_way_port_leads_away_from_it_unless_the_player_turns_it)
{
    constexpr mm_mat3i quarter_turn = {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}};
    const auto point_at = [&](const mm_vec3i& voxel, const mm_vec3i& side)
    {
        const mm_vec3d direction = vec3d_init_from_vec3(vec3i_to_vec3(side));
        const mm_ray_dir ray = {vehicle().transform * (editing::to_meters(voxel) + direction * 0.6),
                                vec3i_to_vec3(editing::scaled(side, -1))};
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
    };
    const auto get_outlet = [&]
    {
        const auto& nodes = editor.placement.definition->logic_nodes;
        const auto outlet = std::ranges::find_if(nodes,
                                                 [](const c_logic_node_definition& node)
                                                 {
                                                     return node.mode == e_logic_node_mode::output &&
                                                            (node.type == e_logic_node_type::power ||
                                                             node.type == e_logic_node_type::fluid);
                                                 });
        return editor.placement.placement.rotation * outlet->get_direction();
    };
    const auto choose = [&](const char* part) { editor.placement.choose_definition(*library.find_definition(part)); };
    const struct
    {
        const char *source, *part;
    } cases[] = {{"fluid_tank_small", "fluid_pump"},
                 {"fluid_tank_small", "fluid_pump_manual"},
                 {"fluid_tank_small", "fluid_valve"},
                 {"fluid_tank_small", "fluid_filter"},
                 {"motor_small", "gearbox"}};
    for (const auto& [source, part] : cases)
        for (const mm_vec3i& side : {mm_vec3i{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}})
        {
            enter(vehicle_design().fill({-12, -1, -12}, {12, -1, 12}));
            editor.set_symmetry(0);
            choose(source);
            point_at({0, -1, 0}, {0, 1, 0});
            editor.placement.place_click(red_paint);
            const c_editor_component* const placed = vehicle().find_component_at_voxel({0, 0, 0});
            ASSERT_TRUE(placed);
            const auto port = std::ranges::find_if(placed->definition->logic_nodes,
                                                   [](const c_logic_node_definition& node)
                                                   {
                                                       return node.type == e_logic_node_type::fluid ||
                                                              (node.type == e_logic_node_type::power &&
                                                               node.mode == e_logic_node_mode::output);
                                                   });
            const mm_vec3i facing = placed->rotation * port->get_direction();
            const mm_vec3i end = placed->to_body_voxel(port->position);
            if (side == editing::scaled(facing, -1))
                continue;
            choose("trans_omni");
            point_at(end, facing);
            editor.placement.place_click(red_paint);
            const mm_vec3i pipe = end + facing;
            ASSERT_TRUE(vehicle().find_component_at_voxel(pipe)) << source;
            choose(part);
            point_at({9, -1, 9}, {0, 1, 0});
            point_at(pipe, side);
            EXPECT_TRUE(get_outlet() == side) << part << " behind " << source << side.x << side.z;
            editor.placement.rotate(quarter_turn);
            editor.placement.rotate(quarter_turn);
            for (int i = 0; i < 2; ++i)
            {
                EXPECT_TRUE(get_outlet() == editing::scaled(side, -1)) << part << " behind " << source << i;
                point_at({9, -1, 9}, {0, 1, 0});
                point_at(pipe, side);
            }
            choose(part);
            point_at({9, -1, 9}, {0, 1, 0});
            editor.placement.rotate(quarter_turn);
            const mm_mat3i on_floor = editor.placement.placement.rotation;
            point_at(pipe, side);
            EXPECT_TRUE(get_outlet() == side) << part << " that was turned elsewhere joins " << source;
            point_at({9, -1, 9}, {0, 1, 0});
            EXPECT_TRUE(editor.placement.placement.rotation == on_floor) << part;
        }
}

TEST_F(vehicle_editor, ports_of_a_new_part_are_open_unless_they_meet_others)
{
    const struct
    {
        const char *neighbor, *part;
        mm_vec3i side;
        std::set<std::string> open; // the labels of the ports' nodes
        size_t count;
    } cases[] = {{"01_block", "01_block", {0, 0, -1}, {}, 0},
                 {"01_block", "trans_angle", {0, 0, -1}, {}, 2},
                 {"fluid_pump", "trans_angle", {0, 0, -1}, {}, 1},
                 {"trans_omni", "trans_t", {0, 0, -1}, {}, 2},
                 {"fluid_pump", "fluid_valve", {0, 0, -1}, {"Inlet"}, 1},
                 {"motor_small", "gearbox", {0, 0, -1}, {"Output"}, 1},
                 {"jet_engine_duct_straight", "jet_engine_duct_angle", {0, 1, 0}, {}, 1}};
    for (const auto& [neighbor, part, side, open, count] : cases)
    {
        hold_against_block(part, side, neighbor);
        const std::vector<c_round_port> ports = editor.placement.list_shown_ports();
        std::set<std::string> labels;
        for (const c_round_port& port : ports)
        {
            EXPECT_FALSE(port.facing == mm_vec3i{} - side && count == 1) << part << " on " << neighbor;
            if (port.node)
                labels.insert(port.node->label.c_str());
        }
        EXPECT_EQ(ports.size(), count) << part << " on " << neighbor;
        EXPECT_EQ(labels, open) << part << " on " << neighbor;
    }
}

TEST_F(vehicle_editor, part_is_moved_aside_so_that_its_port_meets_the_one_that_it_is_placed_on)
{
    const auto place_on = [&](const mm_vec3i& port, const mm_vec3i& side, const c_vehicle_component_definition& part,
                              bool is_rolled = false)
    {
        editor.placement.choose_definition(part);
        const mm_vec3d start = editing::to_meters(port) + vec3d_init_from_vec3(vec3i_to_vec3(side));
        const mm_ray_dir ray = {vehicle().transform * start, vec3i_to_vec3(mm_vec3i{} - side)};
        editor.placement.update_place({editor.document, editor.camera.camera, ray, false}, false, false);
        if (is_rolled)
            editor.placement.rotate({{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}}});
        editor.placement.place_click(red_paint);
    };
    const auto is_connected = [&](const mm_vec3i& voxel)
    {
        c_editor_component* const part = vehicle().find_component_at_voxel(voxel);
        c_scene_vehicle_component_dynamic_base* const placed = part ? part->as_dynamic() : nullptr;
        bool has_network = false;
        for (uint32_t i = 0; placed && i < placed->get_fluid_slot_count(); ++i)
            has_network |= placed->get_fluid_slot(i)->network != nullptr;
        for (uint32_t i = 0; placed && i < placed->get_torque_slot_count(); ++i)
            has_network |= placed->get_torque_slot(i)->network != nullptr;
        return has_network;
    };
    const struct
    {
        const char* neighbor;
        e_logic_node_type type;
        mm_vec3i port, side;
    } ports[] = {{"engine", e_logic_node_type::fluid, {-1, 0, 0}, {-1, 0, 0}},
                 {"fluid_pump", e_logic_node_type::fluid, {0, 0, 0}, {0, 0, -1}},
                 {"fluid_pump", e_logic_node_type::fluid, {0, 0, 1}, {0, 0, 1}},
                 {"gearbox", e_logic_node_type::power, {0, 0, 0}, {0, 0, -1}}};
    for (const auto& [neighbor, type, port, side] : ports)
        for (const c_vehicle_component_definition* const part : library.definitions)
            if (!(part->flags & component_flag_is_hidden) &&
                std::ranges::find(part->logic_nodes, type, &c_logic_node_definition::type) != part->logic_nodes.end())
            {
                enter(vehicle_design().add(neighbor, {}));
                place_on(port, side, *part);
                EXPECT_TRUE(is_connected(port + side)) << part->name << " on " << neighbor << " at z " << side.z;
            }

    // The tank also connects on a deck, under a ceiling, on the other side of the symmetry plane, and when the
    // player turns it around the port.
    const c_vehicle_component_definition& tank = *library.find_definition("fluid_tank_small");
    for (const int32_t layer : {-1, 1, -3})
        for (const bool is_rolled : {false, layer == -3})
        {
            enter(vehicle_design()
                      .fill({-6, layer, -4}, {6, layer, 4})
                      .add("fluid_pump", {-4, 0, 0})
                      .add("fluid_pump", {4, 0, 0}));
            editor.set_symmetry(1);
            for (const auto& [port, side] : {std::pair(mm_vec3i{4, 0, 0}, -1), {mm_vec3i{4, 0, 1}, 1}})
            {
                place_on(port, {0, 0, side}, tank, is_rolled);
                for (const int32_t x : {-4, 4})
                    EXPECT_TRUE(is_connected({x, 0, port.z + side})) << layer << is_rolled << " at x " << x;
            }
        }
}

TEST_F(vehicle_editor, pivot_that_is_cut_and_pasted_still_carries_its_turret)
{
    constexpr mm_vec3i turret = {1, 4, 0};
    const struct
    {
        const char* description;
        bool cuts;
        mm_vec3d offset;
        bool is_carried;
    } cases[] = {{"in place", true, {}, true},
                 {"moved aside", true, {0.25, 0, 0}, true},
                 {"beside the turret", true, {1, 1, 0}, false},
                 {"replaced by its copy", false, {}, true},
                 {"copied aside", false, {0.5, 0, 0}, false}};
    for (const auto& [description, cuts, offset, is_carried] : cases)
    {
        SCOPED_TRACE(description);
        enter(vehicle_design()
                  .fill({-2, 0, -2}, {2, 0, 2})
                  .add("multibody_pivot_a", {0, 2, 0})
                  .next_body()
                  .add("multibody_pivot_b", {0, 3, 0})
                  .fill({-2, 4, -2}, {5, 4, 2})
                  .fill({5, 5, 0}, {5, 8, 0}));
        editor.grid.fit_to(get_component(vehicle(), {0, 2, 0}), false);
        editor.grid.take(cuts);
        editor.grid.content_transform.columns[3].xyz = offset;
        editor.grid.paste();
        editor.grid.clear();
        c_editor_component& base = get_component(vehicle(), mm_vec3i{0, 2, 0} + position_to_voxel(offset));
        const c_scene_vehicle_body* const head = editing::get_other_half(base)->body;
        EXPECT_NE(head, base.body);
        EXPECT_EQ(head == get_component(vehicle(), turret).body, is_carried);
    }
}

TEST_F(vehicle_editor, warns_while_a_placed_block_keeps_a_turret_ring_from_turning)
{
    constexpr mm_vec3i deck = {2, 0, 5};
    enter(vehicle_design()
              .add("multibody_turret_small_a", {})
              .add("01_block", deck)
              .next_body()
              .add("multibody_turret_small_b", {0, 1, 0}));
    const auto is_warned = [&]
    { return get_warning(*get_component(vehicle(), {}).as_dynamic()).find("room to turn") != std::string::npos; };
    EXPECT_FALSE(is_warned());
    click(deck);
    ASSERT_NE(vehicle().find_component_at_voxel(deck + mm_vec3i{0, 1, 0}), nullptr);
    EXPECT_TRUE(is_warned());
    editor.document.undo();
    EXPECT_FALSE(is_warned());
}

TEST_F(vehicle_editor, selection_grid_drops_what_clearing_removed)
{
    enter(vehicle_design().fill({}, {0, 3, 0}));
    editor.set_tool(e_editor_tool::selection_grid);
    editor.grid.fit_to(get_component(vehicle(), {0, 3, 0}), false);
    ASSERT_EQ(editing::list_components(*editor.grid.content).size(), 1u);
    editor.handle_action(action::clear_vehicle);
    EXPECT_EQ(count(), 1u);
    EXPECT_TRUE(editing::list_components(*editor.grid.content).empty());
}

TEST_F(vehicle_editor, every_shown_node_can_be_reached)
{
    const struct
    {
        const char* part;
        mm_vec3 eye; // seen from the node
        uint32_t count;
    } cases[] = {
        {"seat", {0, 1, 0}, 16}, // Its axes and hotkeys share voxels.
        {"seat", {0.4f, 0.8f, -0.3f}, 16},
        {"wheel_advanced_3_sus",
         {0.3f, 0.4f, -0.7f},
         3}, // The nodes at its brake are in front of the one for steering.
    };
    for (const auto& each : cases)
    {
        SCOPED_TRACE(each.part);
        enter(vehicle_design().add(each.part, {}));
        const c_editor_component& part = get_component(vehicle(), {});
        uint32_t count = 0;
        for (uint32_t i = 0; i < part.get_logic_nodes().size(); ++i)
        {
            if (!editor.logic.shows(part.get_logic_nodes()[i].type))
                continue;
            const mm_vec3d place = vehicle().transform * editor.logic.get_marker_place(part, i);
            editor.logic.update_hover({place + vec3d_init_from_vec3(each.eye) * 5, vec3_normalized(each.eye * -1.0f)});
            ASSERT_TRUE(editor.logic.hovered);
            EXPECT_EQ(editor.logic.hovered->index, i);
            ++count;
        }
        EXPECT_EQ(count, each.count);
    }
}

TEST_F(vehicle_editor, camera_stays_upright)
{
    for (const uint32_t view_mode : {0, 1})
    {
        options.view_mode = view_mode;
        for (const float moved : {1.0f, -2.0f, 0.1f})
        {
            editor.camera.look({0, moved}, 0.5f, 1);
            for (int i = 0; i < 60; ++i)
                editor.camera.update({{}, {}, {8, 8, 8}}, 1, false);
            EXPECT_GT(editor.camera.camera.up.y, -1e-6f) << moved;
            const float steepness = std::abs(editor.camera.camera.forward.y);
            EXPECT_EQ(steepness > 0.99f, moved != 0.1f) << "a drag back from the pole turns the view at once";
        }
    }
}

TEST_F(vehicle_editor, camera_focuses_on_the_block_under_the_pointer_with_or_without_a_part_in_hand)
{
    constexpr int32_t key_f = 27;
    for (const auto tool : {e_editor_tool::place, e_editor_tool::erase, e_editor_tool::paint, e_editor_tool::merge})
        for (const bool has_part : {true, false})
        {
            enter(vehicle_design().fill({-2, 0, 0}, {2, 0, 0}));
            editor.set_tool(tool);
            point_at({-2, 0, 0});
            if (!has_part)
                editor.placement.put_away();
            point_at({2, 0, 0});
            editor.on_key(key_f, true);
            EXPECT_EQ(editor.camera.target.focus, vehicle().transform * editing::to_meters({2, 0, 0}))
                << static_cast<uint32_t>(tool) << has_part;
        }
}

TEST_F(vehicle_editor, restoring_a_view_without_a_stored_one_shows_the_vehicle)
{
    enter(vehicle_design().fill({4, 2, -2}, {8, 2, 2}));
    const mm_vec3d focus = editor.camera.current.focus;
    editor.camera.pan({3, 1});
    editor.handle_action(action::restore_camera);
    EXPECT_EQ(editor.camera.target.focus, focus);
    editor.camera.current.focus.x += 1;
    editor.handle_action(action::store_camera);
    editor.handle_action(action::frame_vehicle);
    editor.handle_action(action::restore_camera);
    EXPECT_EQ(editor.camera.current.focus.x, focus.x + 1);
}

TEST_F(vehicle_editor, random_edits_undo_and_redo_completely)
{
    constexpr uint32_t seed = 7;
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const char* const parts[] = {"01_block", "02_wedge",           "multibody_pivot_a",     "microprocessor",
                                 "sign",     "connector_electric", "connector_hardpoint_a", "connector_hardpoint_b"};
    enter(vehicle_design().fill({-2, 0, -2}, {2, 0, 2}));
    const auto first = describe();
    const mm_vec3d first_offset = editor.document.get_vehicle_offset();
    for (int i = 0; i < 14000; ++i)
    {
        if (i % 20 == 0)
            editor.camera.frame_vehicle(vehicle()); // which drifts across the workbench
        const auto components = editing::list_components(vehicle());
        c_editor_component& target = *components[random() % components.size()];
        const uint32_t kind = components.size() < 10 ? 0 : components.size() > 40 ? 1 : random() % 6;
        constexpr e_editor_tool tools[] = {e_editor_tool::place, e_editor_tool::erase, e_editor_tool::paint};
        if (kind < 3)
        {
            editor.set_tool(tools[kind]);
            editor.set_symmetry(random() % 4);
            editor.placement.choose_definition(*library.find_definition(parts[random() % std::size(parts)]));
            editor.paint.color = {uint8_t(random()), 0, 0, 255};
            options.paint_mode = random() % 4;
            click(target.voxel_position);
        }
        else if (kind == 3)
            editor.document.merge(target.body_id, components[random() % components.size()]->body_id);
        else if (kind == 4)
        {
            editor.document.clamp_vehicle_to_grid({random() % 3 * 0.1, 0, random() % 3 * 0.1});
            editor.document.record_move();
        }
        else
        {
            editor.grid.fit_to(target, false);
            editor.grid.take(random() % 2);
            editor.grid.flip(random() % 3);
            editor.grid.content_transform.columns[3].xyz[random() % 3] = random() % 2 ? 0.25 : -0.25;
            editor.grid.paste();
            editor.grid.clear();
        }
    }
    const auto last = describe();
    const mm_vec3d last_offset = editor.document.get_vehicle_offset();
    int steps = 0;
    for (; editor.document.history.can_undo(); ++steps)
        editor.document.undo();
    EXPECT_GE(steps, 10000);
    EXPECT_TRUE(describe() == first);
    EXPECT_LT(vec3d_distance(editor.document.get_vehicle_offset(), first_offset), 1e-6);
    while (editor.document.history.can_redo())
        editor.document.redo();
    EXPECT_TRUE(describe() == last);
    EXPECT_LT(vec3d_distance(editor.document.get_vehicle_offset(), last_offset), 1e-6);
}

TEST_F(vehicle_editor, survives_every_key_and_action_during_a_drag)
{
    for (uint32_t id = 0; id < 141; ++id)
    {
        editor.set_page(e_editor_page::main);
        editor.wants_to_leave = false;
        drag({}, {1, 0, 0}, 0.12);
        editor.on_mouse_button(0, true);
        editor.on_key(id, true);
        editor.handle_action(static_cast<action>(id));
        editor.on_key(id, false);
        editor.on_mouse_button(0, false);
    }
    editor.handle_action(action::new_vehicle);
    EXPECT_EQ(count(), 1u);
}

TEST_F(vehicle_editor, an_arrow_lies_ahead_of_the_bow)
{
    enter(vehicle_design().fill({-1, 0, -3}, {1, 0, 5}));
    const mm_vec3d bow = vehicle().transform * mm_vec3d{0, 0, 5.5 * voxel_size};
    const std::optional<c_front_arrow> arrow = editor.get_front_arrow();
    ASSERT_TRUE(arrow);
    EXPECT_NEAR(arrow->tail.x, bow.x, 1e-6);
    EXPECT_TRUE(arrow->tail.z > bow.z && arrow->tail.z < bow.z + 1 && arrow->tail.y < bow.y);

    std::vector<c_editor_component*> row;
    for (int32_t x = -1; x <= 1; ++x)
        row.push_back(vehicle().find_component_at_voxel({x, 0, 5}));
    editor.document.remove_and_record(row); // shortens the bow
    EXPECT_NEAR(editor.get_front_arrow()->tail.z, arrow->tail.z - voxel_size, 0.1);
    options.toggles[show_direction_arrows] = false;
    EXPECT_FALSE(editor.get_front_arrow());
    options.toggles[show_direction_arrows] = true;
    editor.document.edit_grid.is_static = true; // a building
    EXPECT_FALSE(editor.get_front_arrow());
}
