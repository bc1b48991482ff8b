#include "foundation/io/archive.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "support/every_definition.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"

#include <regex>

namespace
{
// Returns one line per element. XML keeps six decimals, so values that round to zero are dropped.
std::string describe_running_state(c_scene_vehicle& vehicle)
{
    mm_archive archive(e_archive_format::xml, true);
    vehicle.serialize_state(archive, {.flags = 1u << c_vehicle_serialize_context::running});
    mm_string text;
    archive.get_output_text(text, true);
    const std::string nonzero = std::regex_replace(text.c_str(), std::regex(R"( \w+="-?0")"), "");
    return std::regex_replace(nonzero, std::regex(R"(\s*<\w+/>)"), "");
}
} // namespace

TEST(every_definition, covers_all_component_types)
{
    mm_file_system files;
    c_vehicle_component_definition_library library;
    library.load_definitions(files);
    for (uint32_t type = 0; type < 60; ++type)
    {
        const bool is_defined =
            std::ranges::any_of(library.definitions, [&](const auto* definition) { return definition->type == type; });
        EXPECT_EQ(is_defined, create_vehicle_component_by_type(type) != nullptr) << type;
    }
}

// The limit of bodies relies on it.
TEST(every_definition, knows_how_many_physics_objects_it_creates)
{
    vehicle_rig rig;
    const auto count = [&]
    {
        const mm_physics_scene& physics = rig.physics;
        return physics.boxes.size() + physics.spheres.size() + physics.capsules.size() + physics.cylinders.size() +
               physics.compound_shapes.size() + physics.ghosts.size();
    };
    rig.physics.apply_commands(); // which add the world's own objects
    for (const c_vehicle_component_definition* definition : rig.scene.tech_tree->definitions)
    {
        if (definition->flags & component_flag_is_second_half)
            continue;
        vehicle_design design;
        design.add(std::string(definition->name), {});
        if (definition->flags & component_flag_has_second_half)
            design.next_body().add(std::string(definition->settings->child_name), definition->voxel_location_child);
        const uint32_t before = count();
        c_scene_vehicle& vehicle = rig.spawn(design);
        uint32_t expected = vehicle.bodies.size();
        for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
            for (const c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
                expected += component->get_physics_object_count();
        rig.physics.apply_commands();
        // A burning exhaust has another one.
        const bool has_exhaust = definition->name == "rocket_booster" ||
                                 std::string_view(definition->name).starts_with("jet_engine_exhaust");
        EXPECT_EQ(count() - before + has_exhaust, expected) << std::string(definition->name);
        rig.remove(vehicle);
        rig.physics.apply_commands();
    }
}

TEST(every_definition, runs_takes_damage_and_reloads_to_the_same_state)
{
    for (const bool is_server : {true, false})
    {
        SCOPED_TRACE(is_server ? "server" : "client");
        vehicle_rig rig(is_server);
        get_game_mode_settings().infinite_batteries = true;
        c_scene_vehicle* vehicle = &rig.spawn(design_with_every_definition(*rig.scene.tech_tree), {0, 20, 0});
        std::vector<c_scene_vehicle_component_base*> components;
        std::vector<c_scene_vehicle_component_dynamic_base*> dynamic_components;
        for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle->bodies)
        {
            for (const std::unique_ptr<c_scene_vehicle_component_base>& component : body->components)
                components.push_back(component.get());
            dynamic_components.insert(dynamic_components.end(), body->dynamic_components.begin(),
                                      body->dynamic_components.end());
        }
        for (const c_vehicle_component_definition* definition : rig.scene.tech_tree->definitions)
            EXPECT_NE(std::ranges::find(components, definition, &c_scene_vehicle_component_base::definition),
                      components.end())
                << definition->name << " was not loaded";

        for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
        {
            for (uint32_t i = 0; i < component->get_logic_slot_count(); ++i)
                if (c_vehicle_logic_slot& slot = *component->get_logic_slot(i); slot.node)
                    slot.set_value(true), slot.set_value(0.25f);
            c_property_rows rows;
            component->build_property_panel(rows);
        }
        for (const auto& [damage, ticks] : {std::pair{0u, 400}, {1u, 150}, {2u, 50}})
        {
            for (c_scene_vehicle_component_base* component : components)
                component->set_damage(damage);
            rig.tick(ticks);
            c_draw_item_collector collector;
            for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
            {
                component->get_tooltip_text({}, 2);
                if (component->has_dynamic_render())
                    component->render(collector.items, {}, {}, {.is_forced = true, .collector = &collector});
            }
        }

        const std::string saved = describe_running_state(*vehicle);
        vehicle = &rig.reload(*vehicle);
        EXPECT_EQ(describe_running_state(*vehicle), saved);
    }
}
