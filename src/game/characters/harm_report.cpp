#include "game/characters/harm_report.h"

#include "characters/character.h"
#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/log.h"
#include "game/characters/survival.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_warnings.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{

void log_harm(mm_network_api& network, const c_vehicle_record* vehicle, const mm_network_peer& victim,
              const char* cause)
{
    constexpr uint32_t interval_ticks = 37'500;
    if (!vehicle || vehicle->spawner_account == victim.steam_id ||
        !network.take_text(vehicle->spawner_account, cause, interval_ticks))
        return;
    log_line("[WARNING] The %s of %s harms players, now %s.", cause, vehicle->describe_for_log(network).c_str(),
             victim.name.c_str());
}

const c_scene_vehicle_body* find_fire(const c_scene& scene, const mm_vec3d& position)
{
    for (const c_scene_vehicle_body* const body : scene.local_vehicles->burning_bodies)
    {
        float rate = 0;
        bool is_near_fire = false;
        body->fire.check_fire_near(body->world_to_voxel(position), rate, is_near_fire);
        if (rate < 0)
            return body;
    }
    return nullptr;
}

void warn_about_radiation(mm_network_api& network, mm_network_peer& player, const c_vehicle_record* vehicle,
                          bool is_exposed)
{
    constexpr uint32_t interval_ticks = 3750;
    if (!network.take_text(player.steam_id, is_exposed ? "radiation source" : "radiation dose", interval_ticks))
        return;
    const mm_string cure = "A Medical Bed cures you. First aid kits gain you time.";
    const mm_string source =
        vehicle ? "Get away from " + escape_style_tags(describe_vehicle_to(player.steam_id, *vehicle, network))
                : "Leave this place";
    const mm_string text = is_exposed ? source + ": its radiation kills. " + cure
                                      : "You go on losing health from the radiation that you were exposed to. " + cure;
    player.send<c_server_to_client_event_add_hud_notification>(get_localized_text(e_text::warning), text,
                                                               notification_failure);
}

} // namespace

void report_harm(const c_character_context& context, const c_scene_object_character& character)
{
    constexpr uint32_t period = 32;               // ticks
    constexpr float least_dose = 1, lasting = 20; // of 100; the latter costs a tenth of the health until it has faded

    const c_scene& scene = context.scene;
    mm_network_api& network = context.network;
    const c_pseudo_object& record = *character.record;
    if (!get_difficulty_settings().player_damage || record.pseudo_health <= 0 ||
        (network.network_tick + record.id) % period != 0)
        return;
    mm_network_peer* const player = network.find_joined_peer(record.char_network_peer_id);
    if (!player)
        return;
    if (const c_scene_vehicle_body* const body = find_fire(scene, character.get_position()))
        log_harm(network, scene.vehicles->find_record(body->vehicle->vehicle_id), *player, "fire");

    const bool is_exposed = character.radiation > tolerable_radiation;
    if (record.pseudo_radiation < (is_exposed ? least_dose : lasting))
        return;
    const c_vehicle_record* vehicle = nullptr;
    if (is_exposed)
    {
        const uint32_t source =
            find_radiating_vehicle(character.get_position(), *scene.env_data, find_compartment(scene, character));
        vehicle = scene.vehicles->find_record(source != 0 ? source : character.compartment.vehicle_id);
        log_harm(network, vehicle, *player, "radiation");
    }
    warn_about_radiation(network, *player, vehicle, is_exposed);
}
