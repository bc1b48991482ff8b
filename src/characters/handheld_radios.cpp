#include "characters/handheld_radios.h"

#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/math/values.h"
#include "scene/scene.h"
#include "serialisation/characters/item_data.h"
#include "serialisation/characters/item_definition.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

c_handheld_transceiver::c_handheld_transceiver(c_scene& scene) : relay(scene.machinery->radios)
{
    constexpr float gain = 20; // two fully charged handhelds reach 800 m
    entry = {.gain = gain,
             .audio_source = &sent_audio,
             .audio_target = &received_audio,
             .video_source = &sent_video,
             .composite_source = &sent_data,
             .composite_target = &received_data};
    relay.push_back(&entry);
}

c_handheld_transceiver::~c_handheld_transceiver()
{
    relay.remove_value(&entry);
}

void c_handheld_transceiver::tune(const c_scene_object_character& holder, const c_item_data& item)
{
    const uint64_t account = holder.record->char_steam_id;
    entry.owner_key = entry.owner.account = account == UINT64_MAX ? 0 : account;
    entry.position = holder.get_head_position();
    entry.channel = static_cast<uint32_t>(item.uses);
    entry.power = clamped(item.oxygen / get_item_definition(item.item).full_amount, 0.0f, 1.0f);
    entry.transmit_mode = item.is_active;
}

c_character_radio::c_character_radio(c_scene& scene)
    : transceiver(scene), microphone(scene.env_data->add_audio_capture()), speaker(scene.env_data->add_audio_source())
{
}

bool c_character_radio::update(const c_scene_object_character& holder, const c_item_data& item)
{
    transceiver.tune(holder, item);
    c_vehicle_logic_data_audio& sent = transceiver.sent_audio.value;
    const c_vehicle_logic_data_audio& received = transceiver.received_audio.value;
    const mm_vec3d position = holder.get_head_position();
    microphone->is_active = item.is_active;
    microphone->position = sent.source_position = position;
    microphone->owner_id = speaker->owner_id = holder.peer_id;
    speaker->position = vec3_init_from_vec3d(position);
    speaker->level = received.volume;
    speaker->samples.clear();
    sent.samples.clear();
    if (item.is_active)
    {
        sent.samples.assign(microphone->samples.begin(), microphone->samples.end());
        sent.volume = 1;
        return true;
    }
    for (const uint32_t voice : received.samples)
        speaker->samples.push_back(static_cast<int32_t>(voice));
    return !speaker->samples.empty();
}

c_character_remote_control::c_character_remote_control(c_scene& scene) : transceiver(scene) {}

void c_character_remote_control::update(const c_scene_object_character& holder, const c_item_data& item)
{
    transceiver.tune(holder, item);
    controls.read_player_input(holder.input);
    controls.update_controls();
    controls.write_composite(transceiver.sent_data.value);
}
