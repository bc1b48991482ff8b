#include "vehicle/components/machinery/rx.h"

#include "foundation/math/values.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/work_share.h"

namespace
{
// What the search for the strongest transmitter reads, in one place. Sorted by the first two.
struct c_sender
{
    uint32_t channel = 0;
    bool is_video = false;
    bool has_second_mode = false;
    float power = 0;
    float gain = 0;
    mm_vec3d position;
    const c_radio_relay_entry* radio = nullptr;
};

// Returns 1 at no distance and 0 at the edge of the range. Water on the path shortens the range to as little as a
// quarter.
float get_signal_strength(const c_radio_relay_entry& receiver, const c_sender& sender)
{
    const float range = (sender.power + receiver.power) * receiver.gain * sender.gain;
    const auto low = static_cast<float>(min(receiver.position.y, sender.position.y));
    const auto high = static_cast<float>(max(receiver.position.y, sender.position.y));
    const float submerged = clamped(-low / max(1.0f, high - low), 0.0f, 1.0f);
    const float effective_range = (range * 0.25f - range) * submerged + range;
    return 1 - static_cast<float>(vec3d_distance(receiver.position, sender.position)) / effective_range;
}

// A null sender clears the receiver's outputs.
void deliver_signals(c_radio_relay_entry& receiver, const c_radio_relay_entry* sender, float strength)
{
    const float factor = clamped(2 * strength, 0.0f, 1.0f);
    receiver.sender = sender ? sender->owner : c_radio_owner();
    const bool is_video = receiver.flags & receiver.flag_video;
    if (is_video)
    {
        c_vehicle_logic_data_video& video = receiver.video_target->value;
        video = sender ? sender->video_source->value : c_vehicle_logic_data_video();
        video.via_radio = true;
        video.signal *= factor;
    }
    const bool has_data = sender && !is_video;
    receiver.audio_target->value = has_data ? sender->audio_source->value : c_vehicle_logic_data_audio();
    receiver.audio_target->value.volume *= factor;
    receiver.composite_target->value = has_data ? sender->composite_source->value : c_vehicle_logic_data_composite();
    if (receiver.strength_output)
        receiver.strength_output->value = strength;
}

} // namespace

void relay_radio_signals(const mm_ring_queue<c_radio_relay_entry*>& radios, c_search_turns& turns)
{
    constexpr size_t senders_per_test = 4; // they take as long
    turns.begin_tick();
    std::vector<c_sender> senders;
    for (const c_radio_relay_entry* radio : radios)
    {
        if (radio->is_transmitting())
            senders.push_back({radio->channel, (radio->flags & radio->flag_video) != 0,
                               (radio->flags & radio->flag_second_mode) != 0, radio->power, radio->gain,
                               radio->position, radio});
    }
    const auto get_kind = [](const c_sender& sender) { return std::pair(sender.channel, sender.is_video); };
    std::ranges::stable_sort(senders, {}, get_kind);

    for (c_radio_relay_entry* const receiver : radios)
    {
        const bool is_video = receiver->flags & receiver->flag_video;
        const bool has_second_mode = receiver->flags & receiver->flag_second_mode;
        const auto find_senders = [&](bool of_video)
        { return std::ranges::equal_range(senders, std::pair(receiver->channel, of_video), {}, get_kind); };
        const c_radio_relay_entry* best = nullptr;
        float best_strength = 0;
        const auto search = [&](const auto& candidates)
        {
            for (const c_sender& sender : candidates)
            {
                if (sender.radio == receiver ||
                    (sender.is_video != is_video && sender.has_second_mode != has_second_mode))
                    continue;
                const float strength = get_signal_strength(*receiver, sender);
                if (strength > best_strength)
                {
                    best = sender.radio;
                    best_strength = strength;
                }
            }
        };
        if (receiver->is_receiving())
        {
            const auto own_kind = find_senders(is_video);
            if (!turns.take(receiver->owner_key, 1 + own_kind.size() / senders_per_test))
                continue; // it keeps what it received last
            search(own_kind);
            if (!best)
            {
                const auto other_kind = find_senders(!is_video);
                turns.add_tests(other_kind.size() / senders_per_test);
                search(other_kind);
            }
        }
        deliver_signals(*receiver, best, best_strength);
    }
}

void c_scene_vehicle_component_rx::register_slots()
{
    c_machinery_component::register_slots();
    for (c_vehicle_logic_slot* slot : std::initializer_list<c_vehicle_logic_slot*>{
             &composite_input, &composite_output, &audio_input, &audio_output, &video_input, &video_output})
        register_logic_slot(*slot);
}

void c_scene_vehicle_component_rx::on_vehicle_built(const c_vehicle_build_services& services, bool)
{
    constexpr std::pair<uint32_t, uint32_t> definition_flags[] = {{0x1000000, c_radio_relay_entry::flag_receives},
                                                                  {0x2000000, c_radio_relay_entry::flag_transmits},
                                                                  {0x4000000, c_radio_relay_entry::flag_video},
                                                                  {0x10000000, c_radio_relay_entry::flag_second_mode}};
    relay_entry = {.gain = get_settings().rx_range,
                   .audio_source = &audio_input,
                   .audio_target = &audio_output,
                   .video_source = &video_input,
                   .video_target = &video_output,
                   .composite_source = &composite_input,
                   .composite_target = &composite_output,
                   .strength_output = number_outputs.empty() ? nullptr : &number_outputs[0]};
    for (const auto& [definition_flag, flag] : definition_flags)
        relay_entry.flags |= definition->flags & definition_flag ? flag : 0;
    services.machinery.radios.push_back(&relay_entry);
}

void c_scene_vehicle_component_rx::on_vehicle_released(const c_vehicle_build_services& services)
{
    services.machinery.radios.remove_value(&relay_entry);
}

bool c_scene_vehicle_component_rx::receives_control() const
{
    const bool has_data = composite_output.value != c_vehicle_logic_data_composite();
    return std::ranges::any_of(body->vehicle->logic_node_links,
                               [&](const c_vehicle_logic_node_link& link)
                               {
                                   return link.slot_0 && ((has_data && link.slot_0 == &composite_output) ||
                                                          link.slot_0 == relay_entry.strength_output);
                               });
}

void c_scene_vehicle_component_rx::watch_control(const c_component_tick& context)
{
    constexpr float report_distance = 10;
    const c_radio_owner& sender = relay_entry.sender;
    if (sender.account == 0 && (sender.vehicle_id == 0 || sender.vehicle_id == context.vehicle_id))
        return;
    controlled_path += context.body_object.linear_velocity / ticks_per_second;
    if (vec3_length(controlled_path) < report_distance)
        return;
    controlled_path = {};
    if (receives_control())
        context.vehicles.radio_controls.push_back({context.vehicle_id, sender.vehicle_id, sender.account});
}

void c_scene_vehicle_component_rx::update(const c_component_tick& context)
{
    constexpr float power_draw = 0.00001f;
    const bool has_fixed_mode = relay_entry.flags & (relay_entry.flag_receives | relay_entry.flag_transmits);
    relay_entry.owner.vehicle_id = context.vehicle_id;
    relay_entry.owner_key = context.owner_key;
    relay_entry.position = get_world_position();
    relay_entry.channel = truncate_to_u32(read_number(0));
    relay_entry.power = draw_working_power(power_draw);
    relay_entry.transmit_mode = has_fixed_mode ? 2 : read_bool(0);
    if (g_is_server)
        watch_control(context);
}
