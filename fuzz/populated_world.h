// A world in simulated time for arbitrary requests and calls: three players, a survivor, animals, objects, an addon and
// two vehicles near each other.
#pragma once

#include "check_numbers.h"
#include "foundation/math/rigid_transform.h"
#include "game/requests/request_table.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "support/addon_files.h"
#include "support/file_threads.h"
#include "support/game_session.h"
#include "support/vehicle_rig.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_folder.h"

inline constexpr uint16_t player_count = 3;
inline constexpr mm_vec3d ground = {0, 20, 0};

inline constexpr const char* addon_script = R"lua(
    function onCustomCommand(message, peer, is_admin, is_auth, command, a, b)
        local x, y = tonumber(a) or 0, tonumber(b) or 0
        server.announce(command, message, peer)
        server.spawnObject(matrix.translation(x, 22, y), x)
        server.setObjectPos(x, matrix.translation(y, 25, 0))
    end
    function onButtonPress(vehicle, peer, name, is_pressed) server.getVehicleData(vehicle) end
    function onPlayerSit(peer, vehicle, name) server.setVehicleTank(vehicle, name, 10, 1) end
    function onEquipmentDrop(character, object, kind) server.despawnObject(object, true) end
    function onVehicleDamaged(vehicle, amount, x, y, z, body) server.getVehicleData(vehicle) end
)lua";

// Puts each part 6 voxels from the next one, four in a row, so that an input can name their places.
inline vehicle_design make_workshop()
{
    constexpr const char* parts[] = {"seat",
                                     "seat_medical_bed",
                                     "ladder",
                                     "button_push",
                                     "button_toggle",
                                     "button_keypad_small",
                                     "door",
                                     "rope_hook",
                                     "handle",
                                     "inventory_equipment_rifle",
                                     "inventory_equipment_coal",
                                     "steam_firebox",
                                     "weapon_drum",
                                     "magall",
                                     "fluid_tank_small",
                                     "battery_small"};
    vehicle_design design;
    for (int32_t i = 0; i < static_cast<int32_t>(std::size(parts)); ++i)
        design.add(parts[i], {i % 4 * 6, 4, i / 4 * 12});
    return design.make_static();
}

inline void add_vehicle(played_session& world, const mm_string& file, const mm_vec3d& offset)
{
    c_vehicle_record& record = world.scene.vehicles->add_record(make_rigid_transform(ground + offset, {}));
    record.is_no_sleep = true;
    require(world.platform.file_system.write_user_text_file_bin(get_vehicle_file_path(record.id), file));
}

inline void play_tick(played_session& world, uint16_t sender_id, c_request_list requests)
{
    c_logic_to_game_queue logic_to_game;
    world.start_tick();
    wait_for_file_threads(world.scene);
    if (mm_network_peer* const sender = world.network.find_joined_peer(sender_id)) // they may have been kicked
    {
        const c_session session = world.get_context(world.network, logic_to_game);
        sender->recent_way = 0; // they arrive at once, wherever they claim to be
        handle_waiting_requests(session, *sender);
        handle_client_request(session, *sender, requests);
    }
    world.finish_tick(logic_to_game);
}

// The characters' ids are 1 to 3 for the players and 4 for a survivor; the vehicles' are 1 and 2.
inline std::unique_ptr<played_session> start_populated_world()
{
    static const world_folder folder("populated_world");
    folder.clear();
    g_is_server = g_is_dedicated_server = true;
    get_content_pack_flags() = {true, true};
    write_addon(folder.path, "fuzzed", addon_script);
    const mm_ring_queue<c_server_playlist_entry> addons = {{"data/missions/fuzzed"}};
    auto world = std::make_unique<played_session>("", 1, addons);
    world->application_data.physics_rate = 60; // the automatic rate follows the machine's speed
    c_scene& scene = world->scene;
    scene.physics->create_box(ground - mm_vec3d{0, 2, 0}, {100, 2, 100}, 0, 0, 0, false, false);

    for (uint16_t id = 1; id <= player_count; ++id)
    {
        const mm_vec3d place = ground + mm_vec3d{2.0 * id, 1, -2};
        mm_network_peer& peer = world->add_player(id);
        peer.name = "Player";
        peer.is_admin = id == 1;
        peer.is_authorized = id <= 2;
        scene.assign_player_character(peer, peer.steam_id, place);
        peer.sync_position = peer.world_position = place;
    }
    c_pseudo_object_table& objects = *scene.dynamics;
    objects.spawn_character(make_rigid_transform(ground + mm_vec3d{4, 1, -4}, {}), e_char_type::npc, 0, 0, {});
    objects.spawn_creature(1, make_rigid_transform(ground + mm_vec3d{10, 1, -6}, {}), 1);
    objects.spawn_animal(1, make_rigid_transform({200, -20, 0}, {}), 1);
    for (const int32_t type : {2, 3, 4})
        objects.spawn_object(make_rigid_transform(ground + mm_vec3d{2.0 * type, 1, -5}, {}),
                             static_cast<e_dynamic_object_type>(type));

    add_vehicle(*world, mm_string(make_workshop().to_xml()), {0, 0, 0});
    mm_string car;
    require(!world->platform.file_system.read_text_file(mm_file_root::rom, "data/vehicles/car.xml", car));
    add_vehicle(*world, car, {20, 2, 0});
    const c_vehicle_local_container& vehicles = *scene.local_vehicles;
    for (int32_t i = 0; i < 600 && !(vehicles.find_vehicle(1) && vehicles.find_vehicle(2)); ++i)
        play_tick(*world, 0, {});
    require(vehicles.find_vehicle(1) && vehicles.find_vehicle(2));
    return world;
}
