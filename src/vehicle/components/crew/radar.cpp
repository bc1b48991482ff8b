#include "vehicle/components/crew/radar.h"

#include <algorithm>

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/surrounding_water.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"

// ---- Contacts ----

void c_contact_sensor_component::gather_contacts(const std::vector<c_signal_source>& sources, float range,
                                                 uint32_t own_vehicle_id)
{
    const mm_vec3d origin = get_world_position();
    const mm_vec3 signs = vec3i_to_vec3(definition->get_mirror_signs());
    const mm_mat3 to_local = mat3_inverse(mat4d_get_rotation(get_world_transform()));
    contacts.clear();
    gather_sensor_contacts_in_range(sources, origin, range, contacts, own_vehicle_id);
    for (c_sensor_contact& contact : contacts)
    {
        const mm_vec3 offset = to_local * vec3_init_from_vec3d(contact.position - origin) * signs;
        contact.azimuth = std::atan2(offset.x, offset.z) / (2 * pi);
        contact.elevation = std::atan2(offset.y, std::hypot(offset.x, offset.z)) / (2 * pi);
    }
}

void c_contact_sensor_component::report_contacts()
{
    sort_sensor_contacts(contacts);
    output.reset_value();
    for (uint32_t k = 0; k < contacts.size() && k < max_reported_contacts; ++k)
    {
        const c_sensor_contact& contact = contacts[k];
        output.value.set_bool(k, true);
        std::ranges::copy(std::array{contact.distance, contact.azimuth, contact.elevation, contact.strength},
                          output.value.channels + 4 * k);
    }
}

// ---- Radar ----

float c_scene_vehicle_component_radar::get_effective_range() const
{
    return definition->settings->radar_range * default_fov * default_fov / (fov_x * fov_y);
}

void c_scene_vehicle_component_radar::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_contact_sensor_component::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("m_sweep_mode", sweep_mode, e_radar_sweep_mode::rotating);
        archive.serialize("fov_x", fov_x, default_fov);
        archive.serialize("fov_y", fov_y, default_fov);
        clamp(fov_x, 0.01f, 0.25f);
        clamp(fov_y, 0.01f, 0.25f);
    }
    if (context.has_flag(context.running))
        archive.serialize("sweep_angle", sweep_angle);
}

void c_scene_vehicle_component_radar::reset()
{
    c_contact_sensor_component::reset();
    sweep_angle = 0;
}

void c_scene_vehicle_component_radar::update(const c_component_tick& context)
{
    constexpr float consumption = 0.005f;
    const float power = draw_working_power(electric, consumption);
    const bool is_working =
        power > 0.01f && is_in_working_medium(get_world_position(), context.ocean, /*is_sonar*/ false);
    if (is_working && sweep_mode == e_radar_sweep_mode::rotating)
        sweep_angle = std::remainder(sweep_angle + definition->settings->radar_speed, 1.0f);
    if (is_working && !context.emitters.get_turns(e_emitter_search::radar_targets)
                           .take(context.owner_key, collect_radar_sources(context).size()))
        return;
    contacts.clear();
    if (is_working)
    {
        gather_contacts(collect_radar_sources(context), get_effective_range() * power, context.vehicle_id);
        std::erase_if(contacts,
                      [&](const c_sensor_contact& contact)
                      {
                          return std::abs(std::remainder(contact.azimuth - sweep_angle, 1.0f)) > fov_x / 2 ||
                                 std::abs(contact.elevation) > fov_y / 2;
                      });
        keep_visible_contacts(context);
    }
    report_contacts();
}

void c_scene_vehicle_component_radar::build_property_panel(c_property_rows& rows)
{
    c_contact_sensor_component::build_property_panel(rows);
    rows.add_selector("Sweep Mode", &sweep_mode,
                      {{e_radar_sweep_mode::fixed, "Static"}, {e_radar_sweep_mode::rotating, "Rotating"}});
    rows.add_slider_radar(&fov_x, &fov_y, definition->settings->radar_range);
}

void c_scene_vehicle_component_radar::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                             const mm_mat4d& previous_transform, const c_component_render_options&)
{
    c_moving_part_drawer(*this, list, world_transform, previous_transform)
        .add(definition->mesh_0, c_moving_part_drawer::place({}, sweep_angle * 2 * pi));
}

// Keeps the strongest contacts that nothing hides, as many as can be reported.
void c_scene_vehicle_component_radar::keep_visible_contacts(const c_component_tick& context)
{
    sort_sensor_contacts(contacts);
    contacts.resize(min<size_t>(contacts.size(), max_sensor_rays));
    std::vector<c_sensor_contact> visible;
    for (const c_sensor_contact& contact : contacts)
    {
        if (visible.size() < max_reported_contacts &&
            is_visible_to_sensor(get_world_position(), contact, /*is_sonar*/ false, context))
            visible.push_back(contact);
    }
    contacts = std::move(visible);
}

// ---- Sonar ----

void c_scene_vehicle_component_sonar::register_update_lists(c_component_update_lists& lists)
{
    lists.emitters.push_back(this);
    lists.update.push_back(this);
}

void c_scene_vehicle_component_sonar::register_emitters(const c_component_tick& context)
{
    constexpr float ping_level = 235;
    if (is_pinging)
        context.emitters.engine_noises.push_back({get_world_position(), ping_level, context.vehicle_id});
}

void c_scene_vehicle_component_sonar::update(const c_component_tick& context)
{
    constexpr float consumption = 0.002f;
    const float power = draw_working_power(electric, consumption);
    const mm_vec3d position = get_world_position();
    is_pinging = ping_input.value && power > 0.01f;
    const bool is_listening = power > 0.01f && position.y < get_surrounding_water_level(*body, position, context.ocean);
    if (is_listening && !context.emitters.get_turns(e_emitter_search::noises)
                             .take(context.owner_key, context.emitters.engine_noises.size()))
        return;
    contacts.clear();
    if (is_listening)
    {
        std::vector<c_signal_source> sources;
        for (const c_scene_engine_noise& noise : context.emitters.engine_noises)
            sources.push_back({noise.level, noise.position, nullptr, noise.vehicle_id});
        gather_contacts(sources, definition->settings->radar_range * power, context.vehicle_id);
    }
    report_contacts();
}
