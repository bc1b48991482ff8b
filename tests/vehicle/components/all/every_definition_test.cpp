#include "foundation/io/archive.h"
#include "physics/joints/physics_rope.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "support/every_definition.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"

#include <gmock/gmock.h>
#include <map>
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

std::string describe_setting(const c_property_row& row)
{
    if (row.get_choice)
        return std::to_string(row.get_choice());
    if (const auto* const number = std::get_if<float*>(&row.value))
        return std::to_string(**number);
    if (const auto* const text = std::get_if<mm_string*>(&row.value))
        return (*text)->c_str();
    if (const auto* const is_on = std::get_if<bool*>(&row.value))
        return std::to_string(**is_on);
    return "";
}

// Returns false if the row has nothing to change.
bool change_setting(const c_property_row& row)
{
    const std::string before = describe_setting(row);
    if (row.get_choice)
        for (const c_property_option& option : row.options)
            if (option.value != row.get_choice())
            {
                row.set_choice(option.value);
                break;
            }
    if (const auto* const number = std::get_if<float*>(&row.value))
        **number = (**number == row.range.min * row.range.scale ? row.range.max : row.range.min) * row.range.scale;
    if (const auto* const text = std::get_if<mm_string*>(&row.value))
        **text = "7";
    if (const auto* const is_on = std::get_if<bool*>(&row.value))
        **is_on = !**is_on;
    return describe_setting(row) != before;
}
} // namespace

TEST(every_definition, covers_all_component_types)
{
    mm_file_system files;
    c_vehicle_component_definition_library library;
    library.load_definitions(files);
    for (const c_vehicle_component_definition* definition : library.definitions)
        EXPECT_TRUE(create_vehicle_component_by_type(definition->type)) << definition->name;
#define EXPECT_DEFINED(id, component_class, meshes)                                                                    \
    EXPECT_TRUE(std::ranges::count(library.definitions, id, &c_vehicle_component_definition::type)) << #component_class;
    COMPONENT_TYPES(EXPECT_DEFINED)
#undef EXPECT_DEFINED
}

TEST(every_definition, saves_every_setting_that_its_panel_shows)
{
    const vehicle_rig rig;
    uint32_t changed = 0;
    for (const c_vehicle_component_definition* definition : rig.scene.tech_tree->definitions)
        for (size_t i = 0, count = 1; i < count; ++i)
        {
            const auto edited = create_vehicle_component(*definition, {}, 1);
            const auto loaded = create_vehicle_component(*definition, {}, 1);
            c_property_rows rows;
            edited->build_property_panel(rows);
            count = rows.size();
            if (i >= count || rows[i].kind == e_property_row::audio_play_once || !change_setting(rows[i]))
                continue;
            ++changed;
            loaded->copy_state_from(*edited, {.flags = 1u << c_vehicle_serialize_context::design});
            c_property_rows loaded_rows;
            loaded->build_property_panel(loaded_rows);
            ASSERT_GT(loaded_rows.size(), i) << definition->name;
            EXPECT_EQ(describe_setting(loaded_rows[i]), describe_setting(rows[i]))
                << definition->name << ": " << rows[i].label.c_str();
        }
    EXPECT_GT(changed, 100u);
}

// Builders rely on it, for example to tell whether a boat floats.
TEST(every_definition, weighs_in_play_what_the_editor_shows)
{
    vehicle_rig rig;
    const auto weigh = [&]
    {
        rig.physics.apply_commands();
        float sum = 0;
        const auto add = [&](const auto& objects)
        {
            for (const auto& object : objects)
                sum += object->mass * object->gravity / 10;
        };
        add(rig.physics.boxes);
        add(rig.physics.spheres);
        add(rig.physics.compound_shapes);
        for (const auto& rope : rig.physics.ropes)
            sum += rope->mass;
        return sum;
    };
    const float before = weigh();
    for (const c_vehicle_component_definition* definition : rig.scene.tech_tree->definitions)
    {
        if (definition->flags & component_flag_is_second_half)
            continue;
        vehicle_design design;
        design.add("01_block", {0, -40, 0}).add(std::string(definition->name), {});
        if (definition->flags & component_flag_has_second_half)
            design.next_body().add(std::string(definition->settings->child_name), definition->voxel_location_child);
        c_scene_vehicle& vehicle = rig.spawn(design, {10, 200, 0});
        constexpr float block_mass = 1;
        EXPECT_NEAR(get_mass_in_play(*rig.scene.tech_tree, *definition), weigh() - before - block_mass, 0.01f)
            << definition->name;
        EXPECT_NEAR(vehicle.total_mass, weigh() - before, 0.01f) << definition->name;
        rig.remove(vehicle);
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

TEST(every_definition, offers_no_setting_without_an_effect)
{
    vehicle_rig rig;
    const struct
    {
        const char* part;
        e_property_row setting;
        bool is_shown;
    } cases[] = {{"rope_hook_winch", e_property_row::slider, true},
                 {"rope_hook", e_property_row::slider, false},
                 {"fluid_port", e_property_row::flag, true},
                 {"solid_filler", e_property_row::flag, false}};
    for (const auto& row : cases)
    {
        c_property_rows rows;
        get_component<c_scene_vehicle_component_dynamic_base>(rig.spawn(vehicle_design().add(row.part, {})), {})
            .build_property_panel(rows);
        EXPECT_EQ(std::ranges::count(rows, row.setting, &c_property_row::kind) > 0, row.is_shown) << row.part;
    }
}

// What a part draws by itself and what a player reads at it show its state. A part that shows something else after
// loading has lost some of it.
TEST(every_definition, looks_and_reads_the_same_after_loading)
{
    vehicle_rig rig;
    get_game_mode_settings().infinite_batteries = true;
    const auto measure = [](const c_scene_vehicle& vehicle)
    {
        std::map<std::string_view, std::vector<double>> shown;
        for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
            for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            {
                c_mesh_render_list list;
                if (component->has_dynamic_render())
                    component->render(list, {}, {}, {.is_forced = true});
                std::vector<double>& numbers = shown[component->definition->name];
                for (const c_mesh_render_instance& instance : list)
                {
                    const mm_color8& color = instance.colors.a;
                    const mm_vec3d& place = instance.world_transform.columns[3].xyz;
                    numbers.insert(numbers.end(), {color.r / 255.0, color.g / 255.0, color.b / 255.0, instance.value,
                                                   place.x, place.y, place.z});
                }
                const std::string tooltip = // without the color tags
                    std::regex_replace(component->get_tooltip_text({}, 2).c_str(), std::regex(R"(###\d)"), " ");
                const std::regex number(R"(-?\d+(\.\d+)?)");
                for (std::sregex_iterator i(tooltip.begin(), tooltip.end(), number), end; i != end; ++i)
                    numbers.push_back(std::stod(i->str()));
            }
        return shown;
    };
    c_scene_vehicle& vehicle = rig.spawn(design_with_every_definition(*rig.scene.tech_tree), {0, 20, 0});
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
        {
            EXPECT_TRUE(component->has_dynamic_render() || !component->definition->mesh_0->loaded)
                << component->definition->name << " never draws its mesh 0";
            for (uint32_t i = 0; i < component->get_logic_slot_count(); ++i)
                if (c_vehicle_logic_slot& slot = *component->get_logic_slot(i); slot.node)
                    slot.set_value(true), slot.set_value(0.25f);
        }
    constexpr int settling_ticks = 40; // lamps follow their inputs, and thermometers the air
    rig.tick(60);
    const auto earlier = measure(vehicle);
    rig.tick(settling_ticks);
    const auto saved = measure(vehicle);
    c_scene_vehicle& loaded = rig.reload(vehicle);
    rig.tick(settling_ticks);
    const auto after = measure(loaded);
    for (const auto& [name, numbers] : saved)
    {
        ASSERT_EQ(earlier.at(name).size(), numbers.size()) << name;
        ASSERT_EQ(after.at(name).size(), numbers.size()) << name;
        for (size_t i = 0; i < numbers.size(); ++i)
        {
            const double movement = std::abs(numbers[i] - earlier.at(name)[i]); // of counters and turning parts
            EXPECT_NEAR(after.at(name)[i], numbers[i], 0.2 + 3 * movement) << name << ", number " << i;
        }
    }
}
