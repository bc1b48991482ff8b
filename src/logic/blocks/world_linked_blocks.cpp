// Blocks that act through records outside their vehicle: player sensor, audio, transponders and the rail switch.
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/math/grid_noise.h"
#include "logic/blocks/logic_gate_updates.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "platform/role.h"
#include "scene/track_graph.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

namespace logic_block
{
namespace
{
// Returns a bit for each e_char_type that the sensor counts.
uint32_t get_detection_mask(e_player_sensor_type type)
{
    switch (type)
    {
    case e_player_sensor_type::all:
        return 0b111;
    case e_player_sensor_type::players:
        return 0b001;
    case e_player_sensor_type::non_players:
        return 0b110;
    }
    return 0;
}

uint32_t find_nearest_junction(const c_scene_track_graph& tracks, const mm_vec3d& position)
{
    constexpr double reach = 30;
    uint32_t nearest = block::no_rail_node;
    double nearest_distance = reach * reach;
    for (uint32_t i = 0; i < tracks.nodes.size(); ++i)
    {
        const double distance = vec3d_distance_squared(tracks.nodes[i].position, position);
        if (tracks.nodes[i].edges.size() >= 3 && distance < nearest_distance)
        {
            nearest = i;
            nearest_distance = distance;
        }
    }
    return nearest;
}
} // namespace

void update_player_sensor(block& gate, const c_component_tick& context)
{
    if (!gate.sensor_entry)
    {
        gate.sensor_entry = context.emitters.add_logic_part_entry();
        gate.sensor_entry->mask = get_detection_mask(gate.sensor_type);
        gate.sensor_entry->owner_key = context.owner_key;
    }
    player_sensor_entry& entry = *gate.sensor_entry;
    if (gate.sensor_mode <= e_player_sensor_mode::hemisphere)
    {
        entry.is_sphere = gate.sensor_mode == e_player_sensor_mode::sphere;
        entry.position = gate.get_world_position();
        entry.radius = limit_setting(gate.sensor_radius, 0.25f, 10, block::default_sensor_radius);
        entry.axis = vec3d_init_from_vec3(gate.get_world_axis(up_axis));
    }
    if (gate.compartment)
    {
        entry.vehicle_id = gate.compartment_vehicle_id;
        entry.body_id = gate.compartment_body_id;
        entry.compartment_index = gate.compartment_index;
    }
    gate.output_float_1.value = static_cast<float>(entry.count);
    gate.output_bool.value = entry.count != 0;
}

// ---- Audio. The samples are the ids of the peers whose voices are carried ----

void update_microphone(block& gate, const c_component_tick& context)
{
    gate.input_bool_1_val = gate.input_bool_1.value;
    if (!gate.audio_capture)
        gate.audio_capture = context.emitters.add_audio_capture();
    c_scene_audio_capture& capture = *gate.audio_capture;
    c_vehicle_logic_data_audio& out = gate.output_audio.value;
    capture.is_active = gate.input_bool_1_val != gate.is_inverted;
    out.samples.clear();
    if (gate.damage == 0 && draw_sensor_power(gate))
    {
        out.volume = 1;
        if (capture.is_active)
        {
            out.source_position = capture.position = gate.get_world_position();
            out.samples.assign(capture.samples.begin(), capture.samples.end());
        }
    }
    gate.output_bool.value = !out.samples.empty();
}

void update_speaker(block& gate, const c_component_tick& context)
{
    if (!gate.audio_source)
        gate.audio_source = context.emitters.add_audio_source();
    c_scene_audio_source& source = *gate.audio_source;
    source.samples.clear();
    source.range = gate.definition->settings->radar_range;
    if (gate.damage == 0 && draw_sensor_power(gate))
    {
        for (const uint32_t speaker : gate.input_audio.value.samples)
            source.samples.push_back(static_cast<int32_t>(speaker));
        source.position = vec3_init_from_vec3d(gate.get_world_position());
    }
    gate.output_bool.value = (source.flags & 0xFF) != 0;
    source.level = gate.input_audio.value.volume;
}

// ---- Transponders ----

void update_transponder(block& gate, const c_component_tick& context)
{
    gate.input_bool_1_val = gate.input_bool_1.value;
    mm_shared_ptr<c_scene_transponder>& entry = gate.transponder_entry;
    if (gate.input_bool_1_val && draw_sensor_power(gate))
    {
        if (!entry && !context.emitters.get_turns(e_emitter_search::transponder_register)
                           .take(context.owner_key, context.emitters.transponders.size()))
            return;
        if (!entry)
            entry = context.emitters.get_transponder(static_cast<int32_t>(context.vehicle_id),
                                                     static_cast<int32_t>(context.body_id), gate.voxel_position);
        entry->position = gate.get_world_position();
        entry->is_transmitting = true;
    }
    else if (entry)
    {
        entry->is_transmitting = false;
        entry.release();
    }
}

// The server decides when the locator pulses; a client shows the pulses that it receives.
void update_transponder_locator(block& gate, const c_component_tick& context)
{
    constexpr float signal_per_pulse = 10;
    gate.input_bool_1_val = gate.input_bool_1.value;
    gate.output_bool.value = false;
    if (!gate.input_bool_1_val || !draw_sensor_power(gate))
        return;
    if (!g_is_server)
    {
        gate.output_bool.value = std::exchange(gate.output_bool_val, false);
        return;
    }

    if (context.emitters.get_turns(e_emitter_search::transponders)
            .take(context.owner_key, context.emitters.transponders.size()))
    {
        const mm_vec3d position = gate.get_world_position();
        gate.locator_signal = 0;
        for (const mm_shared_ptr<c_scene_transponder>& transponder : context.emitters.transponders)
            if (transponder)
                gate.locator_signal =
                    max(gate.locator_signal,
                        1 / (static_cast<float>(vec3d_distance(position, transponder->position)) * 0.002f + 0.5f));
    }
    constexpr int32_t noise_period = 128; // ticks
    const float noise =
        gradient_noise_2d({noise_period, noise_period}, static_cast<float>(context.tick % noise_period), 1);
    gate.locator_accumulator += clamped((noise / noise_period * 0.1f + 1) * gate.locator_signal, 0.0f, 1.0f);
    if (gate.locator_accumulator < signal_per_pulse)
        return;
    gate.locator_accumulator -= signal_per_pulse;
    gate.output_bool.value = true;
    if (context.vehicles.part_events.take(context.vehicle_id))
        context.network.send_to_remote_peers<c_server_to_client_event_update_transponder_locator>(
            gate.voxel_position, context.vehicle_id, context.body_id);
}

// ---- Rail switch ----

void update_rail_switch(block& gate, const c_component_tick& context)
{
    const auto set_junction = [&]
    {
        if (gate.rail_node < context.track_graph.nodes.size())
            context.track_graph.nodes[gate.rail_node].switch_state = gate.rail_node_state;
    };
    if (!std::exchange(gate.has_searched_rail_node, true))
    {
        gate.rail_node = find_nearest_junction(context.track_graph, gate.get_world_position());
        set_junction();
    }
    gate.output_bool.value = gate.rail_node_state;
    if (latch(gate.input_bool_1_val, gate.input_bool_1.value) && gate.input_bool_1_val)
    {
        gate.rail_node_state = !gate.rail_node_state;
        set_junction();
    }
}
} // namespace logic_block
