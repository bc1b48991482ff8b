// The handheld radio and the remote control. Each exists while its item has a channel and charge.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "logic/links/vehicle_logic_slot.h"
#include "vehicle/components/crew/seat_controls.h"

class c_scene;
class c_scene_object_character;
struct c_item_data;
struct c_scene_audio_capture;
struct c_scene_audio_source;

/// Transmits the voices around its holder while the item is active, and otherwise plays what it receives.
class c_character_radio
{
public:
    explicit c_character_radio(c_scene& scene);

    /// Returns whether it transmits or receives anything, which uses charge.
    bool update(const c_scene_object_character& holder, const c_item_data& item);

    c_vehicle_logic_slot_input_audio transmitted;
    c_vehicle_logic_slot_output_audio received;

private:
    mm_shared_ptr<c_scene_audio_capture> microphone;
    mm_shared_ptr<c_scene_audio_source> speaker;
};

/// Transmits its holder's input in the form of a seat's composite output.
class c_character_remote_control
{
public:
    explicit c_character_remote_control(c_scene& scene);

    void update(const c_scene_object_character& holder, const c_item_data& item);

    c_seat_controls controls;
    c_vehicle_logic_slot_input_composite transmitted;
};
