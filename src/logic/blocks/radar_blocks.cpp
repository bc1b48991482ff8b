// The radar and sonar sensor blocks, and the radar detector.
#include <algorithm>

#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "logic/blocks/logic_gate_updates.h"
#include "logic/blocks/sensor_contacts.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

namespace logic_block
{
namespace
{
// The definition's logic_gate_subtype.
enum class e_radar_subtype : uint32_t
{
    radar,
    sonar,
    wide,     // also reports the azimuth
    composite // reports up to eight targets
};

bool has_radar_power(block& gate, e_radar_subtype subtype)
{
    constexpr float consumption = 0.099999994f;
    float power = gate.input_electric.draw_power(consumption);
    if (subtype == e_radar_subtype::composite)
        power += gate.input_electric.draw_power(consumption);
    return power > 0.01f;
}

// Returns the far plane and the four sides of a pyramid along the frame's z axis. The angles are its full widths.
std::array<mm_plane, 5> get_field_planes(const mm_mat4d& frame, float horizontal, float vertical, float range)
{
    const mm_vec3d& origin = mat4d_get_translation(frame);
    const mm_mat3 axes = mat4d_get_rotation(frame);
    const mm_vec3 forward = axes * forward_axis;
    const auto side = [&](const mm_vec3& inwards, float angle)
    { return plane_init(origin, axes * inwards * std::cos(angle / 2) + forward * std::sin(angle / 2)); };
    return {plane_init(origin + vec3d_init_from_vec3(forward * range), -forward), side(right_axis, horizontal),
            side(-right_axis, horizontal), side(-up_axis, vertical), side(up_axis, vertical)};
}

// Triggers the radar detectors of a vehicle on every peer, at most once per tick however many radars see it.
void report_detection(const c_sensor_contact& target, const c_component_tick& context)
{
    const c_physics_user_record* const owner = target.object ? target.object->owner : nullptr;
    std::vector<uint32_t>& reported = context.emitters.radar_detected_vehicles;
    if (!g_is_server || !owner || owner->kind != e_physics_user::vehicle_body ||
        std::ranges::find(reported, owner->id) != reported.end())
        return;
    reported.push_back(owner->id);
    context.network.send_to_all<c_server_to_client_event_activate_radar_detector>(owner->id);
}
} // namespace

void update_radar_sensor(block& gate, const c_component_tick& context)
{
    const c_component_settings& settings = *gate.definition->settings;
    const auto subtype = static_cast<e_radar_subtype>(settings.logic_gate_subtype);
    const bool is_sonar = subtype == e_radar_subtype::sonar, is_wide = subtype == e_radar_subtype::wide;

    const bool is_working =
        has_radar_power(gate, subtype) && is_in_working_medium(gate.get_world_position(), context.ocean, is_sonar);
    const std::vector<c_signal_source>* const sources = is_working ? &collect_radar_sources(context) : nullptr;
    if (sources &&
        !context.emitters.get_turns(e_emitter_search::radar_targets).take(context.owner_key, sources->size()))
        return;
    gate.output_bool.value = false;
    gate.output_float_1.value = gate.output_float_2.value = gate.output_float_3.value = gate.output_float_4.value = 0;
    gate.output_composite.reset_value();
    gate.input_float_1_val = clamped(gate.input_float_1.value, 0.01f, is_wide ? 0.25f : 0.125f);
    gate.input_float_2_val = clamped(gate.input_float_2.value, -0.5f, 0.5f);
    gate.input_float_3_val = clamped(gate.input_float_3.value, -0.25f, 0.25f);
    if (!sources)
        return;

    mm_mat4d pitch, yaw;
    mat4d_set_rotation_x(pitch, gate.input_float_3_val * turn);
    mat4d_set_rotation_y(yaw, gate.input_float_2_val * turn);
    mm_mat4d frame = gate.get_world_transform() * pitch * yaw;
    mm_vec3d& origin = mat4d_get_translation(frame);
    if (is_wide)
        origin.y += 1.5;
    const float fov_setting = limit_setting(gate.radar_fov, 0.01f, std::numeric_limits<float>::max(), 0.1f);
    const float range = settings.radar_range * (0.75f + 0.25f * 0.01f / fov_setting);
    const float horizontal = gate.input_float_1_val * turn;

    std::vector<c_sensor_contact> targets;
    gather_sensor_contacts_in_volume(*sources,
                                     get_field_planes(frame, horizontal, is_wide ? horizontal : pi / 2, range), origin,
                                     targets, context.vehicle_id);
    sort_sensor_contacts(targets);
    targets.resize(min<size_t>(targets.size(), max_sensor_rays));

    constexpr uint32_t max_targets = 8;
    uint32_t count = 0;
    for (const c_sensor_contact& target : targets)
    {
        if (!is_visible_to_sensor(origin, target, is_sonar, context))
            continue;
        report_detection(target, context);
        const mm_vec3d direction = vec3d_normalized(target.position - origin);
        const auto angle_towards = [&](uint32_t axis) {
            return static_cast<float>(std::asin(clamped(vec3d_dot(frame.columns[axis].xyz, direction), -1.0, 1.0))) /
                   turn;
        };
        const float elevation = angle_towards(1), azimuth = angle_towards(0);
        if (subtype != e_radar_subtype::composite)
        {
            gate.output_bool.value = true;
            gate.output_float_1.value = target.distance;
            gate.output_float_2.value = target.strength;
            gate.output_float_3.value = elevation;
            gate.output_float_4.value = is_wide ? azimuth : 0;
            return;
        }
        gate.output_composite.value.set_bool(count, true);
        std::ranges::copy(std::array{target.distance, target.strength, elevation, azimuth},
                          gate.output_composite.value.channels + 4 * count);
        if (++count == max_targets)
            return;
    }
}

void update_radar_detector(block& gate, const c_component_tick&)
{
    gate.output_bool.value = std::exchange(gate.event_pulse, false);
}
} // namespace logic_block
