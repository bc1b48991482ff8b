// Checks that hold for every propulsion and mechanical definition in rom/.
#include "propulsion_rig.h"
#include "scene/streaming/vehicle_streaming.h"
#include "vehicle/assembly/vehicle_snapshot.h"
#include "vehicle/framework/definition/definition_library.h"

#include <gmock/gmock.h>

static std::vector<const c_vehicle_component_definition*> list_propulsion_definitions(const propulsion_rig& rig)
{
    constexpr uint32_t types[] = {2, 4, 5, 7, 13, 14, 17, 18, 20, 22, 27, 29, 30, 34, 35, 41, 50, 51, 55};
    std::vector<const c_vehicle_component_definition*> found;
    for (const c_vehicle_component_definition* definition : rig.scene.tech_tree->definitions)
        if (std::ranges::count(types, definition->type) && !(definition->flags & component_flag_is_second_half))
            found.push_back(definition);
    for (const uint32_t type : types)
        EXPECT_TRUE(std::ranges::count(found, type, &c_vehicle_component_definition::type)) << type;
    return found;
}

// The component, its secondary if it has one, and a block so that the vehicle is never empty.
static vehicle_design make_alone(const c_vehicle_component_definition& definition, const std::string& attributes = "",
                                 const std::string& rotation = "1,0,0,0,1,0,0,0,1")
{
    vehicle_design design;
    design.add(std::string(definition.name), {}, attributes).turn(rotation).add("01_block", {0, -6, 0});
    if (definition.flags & component_flag_has_second_half)
        design.next_body().add(std::string(definition.settings->child_name), definition.voxel_location_child);
    return design;
}

// Returns the state file's values in order. It leaves out numbers that may round to a default of 0 or 1, which a second
// save omits, and the cable, whose loaded nodes only arrive with the next physics step.
static std::vector<double> get_state_values(propulsion_rig& rig, c_scene_vehicle& vehicle)
{
    std::string file(take_vehicle_snapshot(rig.scene, vehicle)->get_state_text().view());
    if (const size_t cable = file.find("<rope"); cable != file.npos)
        file.erase(cable, file.find("</rope>") - cable);
    std::vector<double> values;
    std::istringstream text(file);
    for (std::string markup, value; std::getline(text, markup, '"') && std::getline(text, value, '"');)
        if (const double number = value == "true" ? -1 : std::atof(value.c_str());
            std::abs(number) > 0.00123 && number != 1)
            values.push_back(number);
    return values;
}

TEST(propulsion_definitions, bind_all_nodes_draw_and_restore_their_state_in_both_roles)
{
    for (const bool is_server : {true, false})
    {
        propulsion_rig rig(is_server);
        for (const c_vehicle_component_definition* definition : list_propulsion_definitions(rig))
        {
            SCOPED_TRACE(definition->name);
            c_scene_vehicle& vehicle = rig.spawn(make_alone(*definition), {0, 100, 0});
            c_scene_vehicle_component_dynamic_base& part = *vehicle.bodies[0]->dynamic_components[0];
            size_t bound = 0;
            for (uint32_t i = 0; i < part.get_logic_slot_count(); ++i)
            {
                bound += part.get_logic_slot(i)->node != nullptr;
                part.get_logic_slot(i)->set_value(true);
                part.get_logic_slot(i)->set_value(0.5f);
            }
            for (uint32_t i = 0; i < part.get_fluid_slot_count(); ++i)
                bound += part.get_fluid_slot(i)->node != nullptr;
            for (uint32_t i = 0; i < part.get_torque_slot_count(); ++i)
                bound += part.get_torque_slot(i)->node != nullptr;
            for (uint32_t i = 0; i < part.get_electric_slot_count(); ++i)
                bound += part.get_electric_slot(i)->node != nullptr;
            EXPECT_EQ(bound, definition->logic_nodes.size());
            rig.tick(5);

            c_property_rows rows;
            part.build_property_panel(rows);
            c_mesh_render_list list;
            part.build_static_geometry(list, {}, false, {});
            part.render(list, {}, {}, {.is_forced = true});
            EXPECT_FALSE(list.empty());
            for (const c_mesh_render_instance& instance : list)
                EXPECT_LT(vec3d_length(instance.world_transform.columns[3].xyz), 200);

            const std::vector<double> state = get_state_values(rig, vehicle);
            c_scene_vehicle& loaded = rig.reload(vehicle);
            EXPECT_THAT(get_state_values(rig, loaded), testing::Pointwise(testing::DoubleNear(0.001), state));
            rig.remove(loaded);
        }
    }
}

TEST(propulsion_definitions, hostile_settings_leave_the_world_finite)
{
    std::vector<std::string> settings = {R"(prev_rotation="nan" wheel_size="-8" max_force_scale="1e38")"};
    for (const char* value : {"3e38", "-3e38"})
    {
        settings.emplace_back(R"(gear_ratio="77" tire_type="9" blade_count="99" blade_pitch="2000000000")");
        for (const char* key :
             {"max_force_scale", "rps_limit", "wheel_size", "grip_factor", "stiffness_factor", "tyre_pressure",
              "blade_length", "max_force_scalar", "input_velocity", "scale", "throttle_max"})
            settings.back() += std::string(" ") + key + "=\"" + value + "\"";
    }
    propulsion_rig rig;
    rig.add_ground(10);
    const mm_physics_scene_object& crate = rig.add_crate({200, 10.3, 0}, 50);
    for (const c_vehicle_component_definition* definition : list_propulsion_definitions(rig))
        for (const char* rotation :
             {"1,0,0,0,1,0,0,0,1", turned::as_wheel, "0,0,0,0,0,0,0,0,0", "-1,0,0,0,1,0,0,0,1", "9,9,9,9,9,9,9,9,9"})
            for (const std::string& attributes : settings)
            {
                c_scene_vehicle& vehicle = rig.spawn(make_alone(*definition, attributes, rotation), {0, 11.7, 0});
                for (c_scene_vehicle_component_dynamic_base* part : vehicle.bodies[0]->dynamic_components)
                    for (uint32_t i = 0; i < part->get_logic_slot_count(); ++i)
                    {
                        part->get_logic_slot(i)->set_value(true);
                        part->get_logic_slot(i)->set_value(3e38f);
                    }
                rig.tick(4);
                for (uint32_t i = 0; i < vehicle.bodies.size(); ++i)
                    EXPECT_LT(vec3d_length(place_of(vehicle, i)), 1e4)
                        << definition->name << " " << rotation << " " << attributes.substr(0, 100);
                rig.remove(vehicle);
            }
    EXPECT_LT(vec3d_distance(propulsion::position_of(crate), {200, 10.3, 0}), 0.1);
}
