#include "vehicle/components/machinery/plants/solid_rocket.h"

#include "foundation/io/archive.h"
#include "physics/physics_ghost_object.h"
#include "physics/physics_scene.h"
#include "platform/role.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

static constexpr float rocket_exhaust_radius = 0.75f; // meters

bool c_scene_vehicle_component_solid_rocket::is_nozzle() const
{
    return get_settings().rocket_type == 0;
}

uint64_t c_scene_vehicle_component_solid_rocket::get_fuel_capacity() const
{
    const c_component_settings& settings = get_settings();
    // In ticks. With the booster's thrust, a kilogram of fuel gives about 4,000 N s, as real propellants do.
    const uint64_t per_volume = settings.rocket_type == 0 ? 300 : settings.rocket_type == 1 ? 1200 : 0;
    return per_volume * settings.door_side_dist * settings.door_side_dist * settings.door_up_dist;
}

void c_scene_vehicle_component_solid_rocket::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        serialize_fill(archive, "fuel_factor", fuel_factor);
        fuel_factor = max(fuel_factor, c_vehicle_rocket_fuel::min_fuel_factor);
    }
    if (context.has_flag(context.running))
        archive.serialize("is_ignited", is_ignited);
}

void c_scene_vehicle_component_solid_rocket::build_property_panel(c_property_rows& rows)
{
    c_machinery_component::build_property_panel(rows);
    if (is_nozzle())
        propulsion::add_percent_slider(rows, "Burn Time", fuel_factor, c_vehicle_rocket_fuel::min_fuel_factor * 100);
}

mm_string c_scene_vehicle_component_solid_rocket::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_machinery_component::get_tooltip_text(point, detail);
    if (is_burnt_out())
        propulsion::append_fuel_fault(text, *this, "No fuel");
    return text;
}

bool c_scene_vehicle_component_solid_rocket::is_burnt_out() const
{
    return rocket_fuel && rocket_fuel->fuel_burned >= rocket_fuel->fuel_capacity;
}

mm_vec3d c_scene_vehicle_component_solid_rocket::get_exhaust_center() const
{
    return get_world_position() + vec3d_init_from_vec3(get_world_up() * (rocket_exhaust_radius + 0.125f));
}

void c_scene_vehicle_component_solid_rocket::destroy_physics(mm_physics_scene& physics)
{
    if (exhaust_ghost)
        physics.destroy_ghost(std::exchange(exhaust_ghost, nullptr));
}

void c_scene_vehicle_component_solid_rocket::register_update_lists(c_component_update_lists& lists)
{
    if (!is_nozzle())
        return;
    lists.update.push_back(this);
    lists.contacts[2].push_back(this);
}

void c_scene_vehicle_component_solid_rocket::update(const c_component_tick& context)
{
    is_ignited |= read_bool(0);
    is_burning = is_ignited && get_condition() > 0 && rocket_fuel->fuel_burned < rocket_fuel->fuel_capacity;
    if (!is_burning)
        return destroy_physics(context.physics);
    ++rocket_fuel->fuel_burned;
    const mm_vec3d position = get_world_position();
    mm_mat4d exhaust;
    exhaust.columns[3].xyz = get_exhaust_center();
    propulsion::emit_engine_fire(context, exhaust.columns[3].xyz, 1);
    if (exhaust_ghost)
        context.physics.set_transform_ghost(exhaust_ghost, exhaust);
    else
    {
        exhaust_ghost = propulsion::create_sphere_ghost(context.physics, exhaust.columns[3].xyz, rocket_exhaust_radius);
        context.physics.set_object_ghost_ignore_collisions(exhaust_ghost, &context.body_object, true);
    }
    if (!g_is_server)
        return;
    const float thrust = get_settings().engine_max_force / rocket_fuel->fuel_factor * get_condition();
    context.physics.set_impulse(&context.body_object, get_world_up() * -thrust,
                                propulsion::offset_from(context.body_object, position), true);
}

void c_scene_vehicle_component_solid_rocket::collect_contacts(std::vector<c_component_contact>& contacts) const
{
    if (!exhaust_ghost || !is_burning)
        return;
    for (const mm_physics_ghost_contact& contact : exhaust_ghost->contacts)
        contacts.push_back({contact.other, 1});
}
