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

// Returns 1 at no distance and 0 at the edge of the range. Water on the path shortens the range to as little as a
// quarter.
static float get_signal_strength(const c_radio_relay_entry& receiver, const c_radio_relay_entry& sender)
{
    const float range = (sender.power + receiver.power) * receiver.gain * sender.gain;
    const auto low = static_cast<float>(min(receiver.position.y, sender.position.y));
    const auto high = static_cast<float>(max(receiver.position.y, sender.position.y));
    const float submerged = clamped(-low / max(1.0f, high - low), 0.0f, 1.0f);
    const float effective_range = (range * 0.25f - range) * submerged + range;
    return 1 - static_cast<float>(vec3d_distance(receiver.position, sender.position)) / effective_range;
}

// A null sender clears the receiver's outputs.
static void deliver_signals(c_radio_relay_entry& receiver, const c_radio_relay_entry* sender, float strength)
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

void relay_radio_signals(const mm_ring_queue<c_radio_relay_entry*>& radios, uint32_t tick)
{
    constexpr uint32_t mode_flags = c_radio_relay_entry::flag_video | c_radio_relay_entry::flag_second_mode;
    std::vector<const c_radio_relay_entry*> senders;
    for (const c_radio_relay_entry* radio : radios)
    {
        if (radio->is_transmitting())
            senders.push_back(radio);
    }
    std::ranges::stable_sort(senders, {}, &c_radio_relay_entry::channel);
    const size_t first = radios.empty() ? 0 : get_first_tested(radios.size(), tick);
    uint32_t tests = 0;
    for (size_t i = 0; i < radios.size() && tests < max_pair_tests; ++i) // the others keep what they received last
    {
        c_radio_relay_entry* const receiver = radios[static_cast<uint32_t>((first + i) % radios.size())];
        const c_radio_relay_entry* best = nullptr;
        float best_strength = 0;
        bool is_best_of_kind = false;
        if (receiver->is_receiving())
        {
            for (auto next = std::ranges::lower_bound(senders, receiver->channel, {}, &c_radio_relay_entry::channel);
                 next != senders.end() && (*next)->channel == receiver->channel; ++next)
            {
                const c_radio_relay_entry* const sender = *next;
                ++tests;
                if (sender == receiver || ((sender->flags ^ receiver->flags) & mode_flags) == mode_flags)
                    continue;
                const bool is_of_kind = !((sender->flags ^ receiver->flags) & sender->flag_video);
                const float strength = get_signal_strength(*receiver, *sender);
                if (strength > 0 && std::pair(is_of_kind, strength) > std::pair(is_best_of_kind, best_strength))
                {
                    best = sender;
                    best_strength = strength;
                    is_best_of_kind = is_of_kind;
                }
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
    relay_entry.position = get_world_position();
    relay_entry.channel = truncate_to_u32(read_number(0));
    relay_entry.power = draw_working_power(power_draw);
    relay_entry.transmit_mode = has_fixed_mode ? 2 : read_bool(0);
    if (g_is_server)
        watch_control(context);
}
