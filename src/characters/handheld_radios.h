// The handheld radio and the remote control. Each exists while its item has a channel and charge.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "logic/links/vehicle_logic_slot.h"
#include "vehicle/components/crew/seat_controls.h"
#include "vehicle/components/machinery/rx.h"

class c_scene;
class c_scene_object_character;
struct c_item_data;
struct c_scene_audio_capture;
struct c_scene_audio_source;

// Takes part in the scene's radio relay for as long as it exists.
class c_handheld_transceiver
{
public:
    explicit c_handheld_transceiver(c_scene& scene);
    ~c_handheld_transceiver();
    c_handheld_transceiver(const c_handheld_transceiver&) = delete;

    // The item's uses are its channel. It transmits while the item is active, and its range falls with the charge.
    void tune(const c_scene_object_character& holder, const c_item_data& item);

    c_vehicle_logic_slot_input_audio sent_audio;
    c_vehicle_logic_slot_output_audio received_audio;
    c_vehicle_logic_slot_input_composite sent_data;

private:
    c_vehicle_logic_slot_output_composite received_data; // the relay needs all three kinds
    c_vehicle_logic_slot_input_video sent_video;
    c_radio_relay_entry entry;
    mm_ring_queue<c_radio_relay_entry*>& relay;
};

// Transmits the voices around its holder while the item is active, and otherwise plays what it receives.
class c_character_radio
{
public:
    explicit c_character_radio(c_scene& scene);

    // Returns whether it transmits or receives anything, which uses charge.
    bool update(const c_scene_object_character& holder, const c_item_data& item);

private:
    c_handheld_transceiver transceiver;
    mm_shared_ptr<c_scene_audio_capture> microphone;
    mm_shared_ptr<c_scene_audio_source> speaker;
};

// Transmits its holder's input in the form of a seat's composite output.
class c_character_remote_control
{
public:
    explicit c_character_remote_control(c_scene& scene);

    void update(const c_scene_object_character& holder, const c_item_data& item);

    c_seat_controls controls;

private:
    c_handheld_transceiver transceiver;
};
