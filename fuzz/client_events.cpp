// Applies arbitrary event lists, as from a hostile server, to a client's world in simulated time. The byte before each
// list is the number of ticks that follow it, modulo 4. The world has the players 1 (the local one) and 2 with the
// objects 51 and 52 as their characters, a loose object 60, a creature 61 and the vehicle 1.
#include "check_numbers.h"
#include "foundation/math/rigid_transform.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "render/base/resources/deferred_resources.h"
#include "render/base/resources/resource_manager.h"
#include "scene/streaming/vehicle_streaming.h"
#include "support/file_threads.h"
#include "support/game_session.h"
#include "support/vehicle_rig.h"
#include "world_folder.h"

namespace
{
struct client_resources
{
    mm_resource_manager resource_manager;
    c_resource_manager_deferred deferred_resources;
};

struct client_world : client_resources, played_session
{
    client_world() : played_session("")
    {
        application_data.physics_rate = 60; // the automatic rate follows the machine's speed
        scene.create_resources(platform.file_system, deferred_resources);
        network.remove_peer(0); // a client has no peers
        network.own_peer_id = 1;
        c_event_list events;
        for (const uint16_t id : {1, 2})
        {
            c_pseudo_object character(50u + id, make_rigid_transform({2.0 * id, 2, 0}, {}),
                                      e_dynamic_object_type::character);
            send_record<c_server_to_client_event_player_connected>(events, id, mm_string("P"), false, false, false);
            send_record<c_server_to_client_event_spawn_player>(events, id, character.id,
                                                               pseudo_object_to_buffer(character));
        }
        for (const auto& [id, type] :
             {std::pair{60u, e_dynamic_object_type{2}}, {61u, e_dynamic_object_type::creature}})
        {
            c_pseudo_object object(id, make_rigid_transform({0, 2, 4}, {}), type);
            send_record<c_server_to_client_event_add_object>(events, id, pseudo_object_to_buffer(object));
        }
        play(events);
        add_vehicle(vehicle_design().fill({0, 0, 0}, {8, 0, 8}).add("seat", {2, 1, 2}).add("button_push", {6, 1, 2}));
        play({});
    }

    void add_vehicle(const vehicle_design& design)
    {
        const std::string file = design.to_xml();
        c_vehicle_local_container& vehicles = *scene.local_vehicles;
        c_vehicle_local_container_entry& entry = vehicles.add_entry(1, make_rigid_transform({0, 1, 10}, {}));
        vehicles.queue_load(entry, mm_buffer(file.data(), static_cast<uint32_t>(file.size())), *scene.tech_tree);
        wait_for_file_threads(scene);
        require(vehicles.is_loaded(entry) && !entry.vehicle->load_failed);
        vehicles.make_ready(entry, get_vehicle_build_services(scene, network), /*is_first_spawn*/ true);
    }

    void play(const c_event_list& events)
    {
        c_logic_to_game_queue logic_to_game;
        ++network.network_tick;
        apply_game_events(get_context(network, logic_to_game), events);
        logic.tick(platform, network, logic_to_game, application_data);
        wait_for_file_threads(scene);
        deferred_resources.flush(resource_manager);
        for (std::unique_ptr<c_client_to_server_request> sent; network.requests.pop(sent);)
            sent.reset();
    }
};

std::unique_ptr<client_world> start_world()
{
    static const world_folder folder("client_events");
    folder.clear();
    g_is_server = g_is_dedicated_server = false;
    get_content_pack_flags() = {true, true};
    return std::make_unique<client_world>();
}
} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    client_world& world = get_fuzzed_world(start_world);
    mm_buffer input(data, static_cast<uint32_t>(size));
    mm_byte_stream stream(input, false);
    for (uint32_t lists = 0; lists < 16 && stream.bytes_left > 0; ++lists)
    {
        uint8_t ticks = 0;
        stream.serialize_value(ticks);
        c_event_list events;
        serialize_event_list(events, stream);
        world.play(events);
        for (ticks %= 4; ticks > 0; --ticks)
            world.play({});
    }
    check_numbers(world.scene);
    return 0;
}
