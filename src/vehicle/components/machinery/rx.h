// Radios, which send and receive composite, audio and video signals, and the relay that connects them.
#pragma once

#include "vehicle/components/machinery/machinery_component.h"

class c_search_turns;

// Whose radio it is. All zero if there is none, or if an animal or an addon's person holds it.
struct c_radio_owner
{
    uint32_t vehicle_id = 0;
    uint64_t account = 0; // of the player who holds a handheld radio or remote control
};

struct c_radio_relay_entry
{
    static constexpr uint32_t flag_receives = 2, flag_transmits = 4, flag_video = 8, flag_second_mode = 16;

    bool is_receiving() const { return flags & flag_receives || transmit_mode == 0; }
    bool is_transmitting() const { return flags & flag_transmits || transmit_mode == 1; }

    uint64_t owner_key = 0; // of its vehicle, or the account of the player who holds it; see c_search_turns
    c_radio_owner owner;
    c_radio_owner sender; // whose signals it receives
    mm_vec3d position;
    uint32_t flags = 0;
    uint32_t channel = 0;
    float power = 0;
    float gain = 0;
    uint8_t transmit_mode = 0; // 0 receives, 1 transmits, 2 leaves it to the flags
    const c_vehicle_logic_slot_input_audio* audio_source = nullptr;
    c_vehicle_logic_slot_output_audio* audio_target = nullptr;
    const c_vehicle_logic_slot_input_video* video_source = nullptr;
    c_vehicle_logic_slot_output_video* video_target = nullptr;
    const c_vehicle_logic_slot_input_composite* composite_source = nullptr;
    c_vehicle_logic_slot_output_composite* composite_target = nullptr;
    c_vehicle_logic_slot_output_f32* strength_output = nullptr; // null if the radio has no such node
};

// Gives each receiver the signals of the strongest transmitter on its channel. All radios start on the same one, so for
// video, those of data only count if there is no other, and the reverse. Call once per tick.
void relay_radio_signals(const mm_ring_queue<c_radio_relay_entry*>& radios, c_search_turns& turns);

class c_scene_vehicle_component_rx final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 45; }
    c_scene_vehicle_component_rx* as_rx() override { return this; }

    void register_slots() override;
    void on_vehicle_built(const c_vehicle_build_services& services, bool is_reset) override;
    void on_vehicle_released(const c_vehicle_build_services& services) override;
    void update(const c_component_tick& context) override;

    c_radio_relay_entry relay_entry;
    c_vehicle_logic_slot_input_composite composite_input;
    c_vehicle_logic_slot_output_composite composite_output;
    c_vehicle_logic_slot_input_audio audio_input;
    c_vehicle_logic_slot_output_audio audio_output;
    c_vehicle_logic_slot_input_video video_input;
    c_vehicle_logic_slot_output_video video_output;

private:
    bool works_without_inputs() const override { return true; }
    // Returns whether it receives signals that its vehicle could be steered with.
    bool receives_control() const;
    // Reports whose signals accompany the vehicle's movement. Waves and moorings move it to and fro.
    void watch_control(const c_component_tick& context);

    mm_vec3 controlled_path; // m, since the last report
};
