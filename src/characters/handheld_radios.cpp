#include "characters/handheld_radios.h"

#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "scene/scene.h"
#include "serialisation/characters/item_data.h"

c_character_radio::c_character_radio(c_scene& scene)
    : microphone(scene.env_data->add_audio_capture()), speaker(scene.env_data->add_audio_source())
{
}

bool c_character_radio::update(const c_scene_object_character& holder, const c_item_data& item)
{
    const mm_vec3d position = holder.get_head_position();
    microphone->is_active = item.is_active;
    microphone->position = transmitted.value.source_position = position;
    microphone->owner_id = speaker->owner_id = holder.peer_id;
    speaker->position = vec3_init_from_vec3d(position);
    speaker->level = received.value.volume;
    speaker->samples.clear();
    transmitted.value.samples.clear();
    if (item.is_active)
    {
        transmitted.value.samples.assign(microphone->samples.begin(), microphone->samples.end());
        transmitted.value.volume = 1;
        return true;
    }
    for (const uint32_t voice : received.value.samples)
        speaker->samples.push_back(static_cast<int32_t>(voice));
    return !speaker->samples.empty();
}

c_character_remote_control::c_character_remote_control(c_scene&) {}

void c_character_remote_control::update(const c_scene_object_character& holder, const c_item_data&)
{
    controls.read_player_input(holder.input);
    controls.update_controls();
    controls.write_composite(transmitted.value);
}
