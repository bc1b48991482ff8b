// Handles an authorized player's vehicle spawn message. The first byte selects the game rules, and whether the rest is
// a whole message or the vehicle's XML. An accepted vehicle is loaded from its file and added to the physics world.
#include "foundation/io/archive.h"
#include "foundation/io/state_file.h"
#include "game/game_logic.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "require.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_streaming.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_folder.h"

namespace
{
using spawn_message = c_network_message_client_to_server_request_spawn_vehicle;
constexpr int32_t money = 300;

struct fuzzed_world
{
    fuzzed_world()
    {
        g_is_server = true;
        scene.tech_tree->load_definitions(files);
        require(scene.tech_tree->find_definition("01_block"));
        scene.game_data->unlocked_components = {"01_block", "02_wedge", "battery_small", "door"};
        scene.tech_tree->update_unlock_states(*scene.game_data);
        scene.physics->init(nullptr, nullptr);
    }

    const world_folder folder{"spawn_vehicle"};
    mm_file_system files;
    mm_network_api network;
    c_scene scene;
    c_game_logic logic{scene};
};

void check_spawned(fuzzed_world& world, const c_vehicle_record& record, int32_t paid)
{
    mm_string text;
    require(world.files.read_user_text_file_bin(get_vehicle_file_path(record.id), text));
    c_scene_vehicle vehicle(record.transform);
    require(vehicle.load({world.scene.tech_tree.get(), nullptr, 5}, mm_buffer(text.data(), text.length()),
                         e_archive_format::xml));
    require(!vehicle.is_incomplete);
    int64_t value = 0;
    for (const auto& body : vehicle.bodies)
    {
        for (const auto& component : body->components)
        {
            value += component->definition->value;
            require(component->definition->unlocked || component->definition->is_microprocessor() ||
                    get_game_mode_settings().unlock_all_components);
        }
    }
    require(value <= paid);

    mm_physics_scene& physics = *world.scene.physics;
    vehicle.build(get_vehicle_build_services(world.scene, world.network), true);
    physics.apply_commands();
    physics.step(1 / 60.0f, 1 / 60.0f);
    physics.sync_from_world();
    vehicle.read_back(physics);
    for (const auto& body : vehicle.bodies)
        for (uint32_t i = 0; i < 16; ++i)
            require(std::abs(body->physics_object->transform[i]) < 1e7 && std::isfinite(body->local_transform[i]));
    vehicle.release();
    physics.apply_commands();
}
} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static fuzzed_world world;
    if (size == 0)
        return 0;
    mm_buffer input(data + 1, static_cast<uint32_t>(size - 1));
    spawn_message message;
    mm_byte_stream stream(input, false);
    if (data[0] & 1)
        message.serialize(stream);
    else
        compress_buffer(input, message.vehicle_data);
    get_game_mode_settings().unlock_all_components = data[0] & 2;
    get_game_mode_settings().infinite_money = false;
    get_game_mode_settings().host_lock = false; // the world has no workbench, so vehicles may be anywhere

    int32_t& currency = world.scene.game_data->currency = money;
    c_vehicle_record_list& vehicles = *world.scene.vehicles;
    vehicles = {};
    mm_network_peer player;
    world.logic.vehicle_spawner.request(world.files, world.network, player, std::move(message));
    world.scene.local_vehicles->jobs.finish_all();
    require(vehicles.records.empty() == (currency == money));
    require(currency >= 0 || get_game_mode_settings().unlock_all_components);
    if (!vehicles.records.empty())
        check_spawned(world, *vehicles.records[0], money - currency);
    return 0;
}
