// Every player has the same world, whenever they join: compares what the save functions write on the server and on its
// clients, field by field, after random play. SAME_WORLD_SEED repeats a run.
#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/archive.h"
#include "foundation/io/xml_library.h"
#include "network/events/component_events.h"
#include "network/events/tile_events.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "scene/objects/area_objects.h"
#include "server/addons/script_session.h"
#include "server/characters/shared_world.h"
#include "server/player/sample_vehicle.h"
#include "support/every_definition.h"
#include "support/test_addon.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

#include <random>

namespace
{

// The fields of a world by their path. Items of a list are named by their id, or else by their place.
using world_fields = std::map<std::string, std::string>;

void collect_fields(const rapidxml::xml_node<>& element, const std::string& path, world_fields& fields)
{
    for (const auto* field = element.first_attribute(); field; field = field->next_attribute())
        fields[path + "." + field->name()] = field->value();
    std::map<std::string, int> places;
    for (const auto* child = element.first_node(); child; child = child->next_sibling())
    {
        const auto* const id = child->first_attribute(child->first_attribute("uid") ? "uid" : "id");
        const int place = places[child->name()]++;
        collect_fields(*child, path + "/" + child->name() + "[" + (id ? id->value() : std::to_string(place)) + "]",
                       fields);
    }
}

world_fields get_world(simulated_machine& machine, bool only_live = true)
{
    const bool is_server = machine.carrier.account == simulated_session::server_account;
    const c_game_settings settings = std::exchange(get_game_settings(), machine.settings);
    g_is_server = g_is_dedicated_server = is_server;
    c_scene& scene = *machine.application.scene;
    scene.physics->wait_for_step();

    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("scene", scene);
    for (const auto& entry : scene.local_vehicles->entries)
        if (entry->is_ready() && archive.begin_object(("loaded_" + std::to_string(entry->vehicle_id)).c_str()))
        {
            entry->vehicle->serialize_state_file(archive, *scene.physics);
            archive.end_object();
        }
    mm_string text;
    archive.get_output_text(text, false);
    std::string source(text.c_str());
    rapidxml::xml_document<> document;
    document.parse<0>(source.data());
    world_fields fields;
    collect_fields(document, "", fields);

    std::erase_if(fields,
                  [&](const auto& field)
                  {
                      const size_t start = field.first.find("/object[");
                      const c_pseudo_object* const object =
                          start == std::string::npos
                              ? nullptr
                              : scene.dynamics->find_object(std::stoul(field.first.substr(start + 8)));
                      if (!object)
                          return false;
                      if (!only_live && object->is_discard) // a restart ends it
                          return true;
                      const bool is_unknown_to_clients = is_server && only_live && !object->live;
                      const bool faces_local_player =
                          object->char_type != e_char_type::player && field.first.find("/char_") != std::string::npos;
                      return is_unknown_to_clients || faces_local_player;
                  });
    for (const auto& cell : scene.trees->cells)
        for (size_t i = 0; i < cell->states.size(); ++i)
        {
            const std::string path = "/tree[" + std::to_string(cell->coordinates.x) + " " +
                                     std::to_string(cell->coordinates.y) + " " + std::to_string(i) + "]";
            const c_tree_manager::tree_state& state = cell->states[i];
            fields[path + ".fire"] = std::to_string(state.fire_level);
            fields[path + ".flags"] =
                std::to_string(state.flags & (c_tree_manager::tree_state::burnt | c_tree_manager::tree_state::felled));
        }
    const auto add_position = [&](const std::string& path, const mm_vec3d& position)
    {
        fields[path + ".x"] = std::to_string(position.x);
        fields[path + ".y"] = std::to_string(position.y);
        fields[path + ".z"] = std::to_string(position.z);
    };
    for (const c_pseudo_data_tile* const tile : scene.tiles->tiles)
        if (c_scene_tile_definition* const definition = tile->get_definition())
            definition->for_each_object(
                [&](c_scene_object& object)
                {
                    const std::string path = "/tile[" + std::to_string(tile->index.x) + " " +
                                             std::to_string(tile->index.y) + "]/part[" +
                                             std::to_string(object.object_index) + "]";
                    fields[path + ".is_on"] = std::to_string(object.is_on());
                    add_position(path, object.get_position());
                });
    for (const c_tree_manager::dynamic_tree& trunk : scene.trees->dynamic_trees)
        fields["/trunk[" + std::to_string(trunk.id) + "].scale"] = std::to_string(trunk.scale);
    g_is_server = g_is_dedicated_server = true;
    get_game_settings() = settings;
    return fields;
}

// A world at several moments of 3 seconds.
using world_moments = std::vector<world_fields>;

// The range of a field on the server during 3 seconds. What moves by itself has no single right value, and players see
// animals and drill rods up to 2 seconds late.
struct field_range
{
    std::vector<std::string> values;
    bool is_place = false; // in meters, far from 0

    bool contains(const std::string& value) const
    {
        if (std::ranges::find(values, value) != values.end())
            return true;
        double low = std::numeric_limits<double>::max(), high = -low;
        char* end = nullptr;
        for (const std::string& known : values)
        {
            const double number = std::strtod(known.c_str(), &end);
            if (known.empty() || *end)
                return false;
            low = std::min(low, number);
            high = std::max(high, number);
        }
        const double number = std::strtod(value.c_str(), &end);
        const double tolerance = 0.05 + (is_place ? 0 : 0.01 * std::abs(low)) + (high - low);
        return !value.empty() && !*end && number > low - tolerance && number < high + tolerance;
    }
};

// XML leaves out a field that has its default value.
std::string get_field(const world_fields& fields, const std::string& path)
{
    const auto found = fields.find(path);
    if (found != fields.end())
        return found->second;
    const bool is_diagonal =
        path.ends_with("transform[0].00") || path.ends_with("transform[0].11") || path.ends_with("transform[0].22");
    return is_diagonal ? "1" : "0";
}

// What may differ, by the start of the field's name.
constexpr std::string_view general_exceptions[] = {
    // only on the server
    "/scene/vehicles", "/scene/scripts", "/scene/missionsglobal", "/scene/tiles.seed",
    "/scene/dynamics/pseudodata/object.isdiscard", "/scene/dynamics/pseudodata/object.leftvehicleid",
    "/scene/dynamics/pseudodata/object/leftplace",
    // the local player's own appearance, and the colors of ropes, which a server doesn't draw
    "/scene/gamedata/charactervisualdata", "/scene/ropes/activeropes/r/color",
    // counted by each machine from when it has loaded the vehicle
    "/loaded/vehiclestate/b.floodwater",
    // the turn of a wheel
    "/loaded/vehiclestate/b/c/body",
    // what the solver recomputes for a winch's cable
    "/loaded/vehiclestate/b/c/rope.link",
    // the speed of a moment, of waves and of hanging hooks
    "/scene/dynamics/pseudodata/object/movablevelocity", "/loaded/vehiclestate/b/physics/linvel",
    "/loaded/vehiclestate/b/physics/angvel",
    // in another order
    "/scene/gamedata/unlockedcomponents",
    // swim where each player sees them; the server corrects those within 25 m
    "/scene/wildlife/fish/f/", "/scene/wildlife/fish/f.despawn", "/scene/wildlife/fish/f.fishstate",
    "/scene/wildlife/fish/f.scare", "/scene/wildlife/fish/f.turn", "/scene/wildlife/fish/f.jumptimer"};

struct difference
{
    std::string example;
    int count = 0;
};

// Returns the fields that differ by their name, each with the first example. A field differs if it is wrong most of the
// time: what an animal has just pushed aside on one machine is back in its place within a second.
std::map<std::string, difference> compare(const world_moments& truth, const world_moments& seen)
{
    std::set<std::string> paths;
    for (const world_fields* const fields : {&truth.front(), &truth.back(), &seen.front(), &seen.back()})
        for (const auto& [path, value] : *fields)
            paths.insert(path);
    std::map<std::string, difference> differences;
    for (const std::string& path : paths)
    {
        field_range range;
        range.is_place = path.find("transform[0].3") != std::string::npos;
        for (const world_fields& moment : truth)
            range.values.push_back(get_field(moment, path));
        const auto is_wrong = [&](const world_fields& moment) { return !range.contains(get_field(moment, path)); };
        if (static_cast<size_t>(std::ranges::count_if(seen, is_wrong)) * 2 <= seen.size())
            continue;
        const std::string value = get_field(seen.back(), path);
        std::string name;
        int depth = 0;
        for (const char c : path)
        {
            depth += c == '[';
            if (depth == 0 && !std::isdigit(static_cast<unsigned char>(c)) && c != '_')
                name += c;
            depth -= c == ']';
        }
        if (std::ranges::any_of(general_exceptions, [&](std::string_view start) { return name.starts_with(start); }))
            continue;
        if (std::getenv("SAME_WORLD_SEED"))
            std::printf("%s: %s / %s\n", path.c_str(), range.values.back().c_str(), value.c_str());
        difference& found = differences[name];
        if (found.count++ == 0)
            found.example = path + ": " + range.values.back() + " / " + value;
    }
    return differences;
}

// `exceptions` are further starts of names that may differ.
void expect_same(const world_moments& truth, const world_moments& seen, const char* whose,
                 std::initializer_list<std::string_view> exceptions = {})
{
    for (const auto& [name, found] : compare(truth, seen))
        if (std::ranges::none_of(exceptions, [&](std::string_view start) { return name.starts_with(start); }))
            ADD_FAILURE() << whose << ": " << found.count << " of " << name << ", server / copy: " << found.example;
}

// The layout of the islands depends on the content packs, so they are enabled before the world is created.
class all_content_packs
{
public:
    all_content_packs() { get_content_pack_flags() = {.weapons_content_enabled = true, .arid_content_enabled = true}; }
    ~all_content_packs() { get_content_pack_flags() = saved; }

private:
    const c_content_pack_flags saved = get_content_pack_flags();
};

class same_world_slow : public testing::Test, all_content_packs, public simulated_session
{
protected:
    same_world_slow() : simulated_session(60, /*seed*/ 1, e_test_world::islands)
    {
        std::printf("SAME_WORLD_SEED=%u\n", seed);
        connect_addon(*this, addon);
        addon.script.run_source("function onVehicleDamaged() end"); // otherwise it keeps millions of calls
        run(5);
        server.settings.difficulty.vehicle_damage = true;
    }

    simulated_machine& join(uint64_t account)
    {
        simulated_machine& client = start_client(account);
        shared_world::scene_of(client).is_local_appearance_ready = true;
        EXPECT_TRUE(run_until([&] { return shared_world::is_playing(client); }));
        return client;
    }
    // Compares the players' worlds with the server's.
    void expect_same_for(std::initializer_list<std::pair<simulated_machine*, const char*>> players)
    {
        constexpr int longest_delay = 4; // moments by which animals and drill rods may be late
        world_moments truth;
        std::vector<world_moments> seen(players.size());
        for (int i = 0; i < 6 + longest_delay; ++i)
        {
            run(30);
            truth.push_back(get_world(server));
            for (size_t player = 0; i >= longest_delay && player < players.size(); ++player)
                seen[player].push_back(get_world(*players.begin()[player].first));
        }
        leave_out_what_lies_on_animals(truth);
        for (size_t player = 0; player < players.size(); ++player)
        {
            leave_out_what_lies_on_animals(seen[player]);
            expect_same(truth, seen[player], players.begin()[player].second);
        }
    }
    // An animal has another pose on each machine, so what lies on it or leans on it is turned differently.
    void leave_out_what_lies_on_animals(world_moments& moments) const
    {
        constexpr double reach = 2; // meters
        for (const c_pseudo_object* const animal : scene.dynamics->live_objects)
        {
            if (!animal->is_living_thing() || animal->type == e_dynamic_object_type::character)
                continue;
            for (const c_pseudo_object* const object : scene.dynamics->live_objects)
            {
                if (object->is_living_thing() ||
                    !(vec3d_distance_squared(object->get_position(), animal->get_position()) < reach * reach))
                    continue;
                const std::string place = "/object[" + std::to_string(object->id) + "]/transform";
                for (world_fields& moment : moments)
                    std::erase_if(moment,
                                  [&](const auto& field) { return field.first.find(place) != std::string::npos; });
            }
        }
    }
    double draw(double low, double high) { return std::uniform_real_distribution(low, high)(random); }
    size_t draw(size_t count) { return random() % count; }
    std::string draw_place(double low = 5, double high = 30)
    {
        char text[100];
        std::snprintf(text, sizeof(text), "matrix.translation(%.1f, %.1f, %.1f)", draw(-200.0, 200.0), draw(low, high),
                      draw(-200.0, 200.0));
        return text;
    }
    std::string run_script(const std::string& call)
    {
        const std::string result = evaluate_on_server(*this, addon, "server." + call);
        EXPECT_NE(result.substr(0, 6), "error:") << call << ": " << result;
        return result.substr(0, result.find(' '));
    }

    // A static rig with one part of each kind that players and scripts set.
    static std::string make_rig()
    {
        vehicle_design rig;
        rig.add("button_toggle", {0, 0, 0}, "custom_name='horn'").add("button_keypad_large", {5, 0, 0});
        rig.add("fluid_tank_medium", {10, 0, 0}).add("battery_small", {20, 0, 0}).add("coal_hopper", {30, 0, 0});
        rig.add("seat", {40, 0, 0}).add("weapon_machine_gun", {50, 0, 0}).add("dial", {60, 0, 0});
        rig.add("rope_hook", {70, 0, 0}).add("rope_hook", {75, 0, 0}).add("rope_hook", {76, 0, 0});
        rig.add("door_manual_small", {80, 0, 0}).add("door", {90, 0, 0}).add("inventory_small", {100, 0, 0});
        return rig.make_static().to_xml();
    }

    void populate()
    {
        for (int type = 2; type <= 73; ++type)
            if (type < 57 || type == 62 || type == 63 || type == 64 || type == 71 || type == 73)
                run_script("spawnObject(" + draw_place() + ", " + std::to_string(type) + ")");
        for (int item = 1; item < c_item_data::item_count; ++item)
            run_script("spawnEquipment(" + draw_place() + ", " + std::to_string(item) + ", 1, 1)");
        for (int outfit = 0; outfit < 11; ++outfit)
            people.push_back(run_script("spawnCharacter(" + draw_place() + ", " + std::to_string(outfit) + ")"));
        for (int kind = 0; kind < 30; ++kind)
            run_script("spawnCreature(" + draw_place() + ", " + std::to_string(kind) + ", 1)");
        for (const char* const kind : {"0", "1", "4"})
            run_script("spawnAnimal(" + draw_place(-20, -10) + ", " + kind + ", 1)");
        for (int fire = 0; fire < 5; ++fire)
            run_script("spawnFire(" + draw_place() + ", 1, 1, true, false, 0, 0)");
        for (const char* const name : {"boat", "fishing_boat", "car", "helicopter", "boat", "boat"})
            vehicles.push_back(place_vehicle(make_rigid_transform({draw(-200.0, 200.0), 2, draw(-200.0, 200.0)}, {}),
                                             extend_sample(name, vehicle_design().add("rope_hook", {0, 12, 0}))));
        rig = std::to_string(place_vehicle(make_rigid_transform({0, 60, 0}, {}), make_rig()));
        run_script("setOilSpill(matrix.translation(0, 0, 0), 50)");
        run_script("spawnVolcano(matrix.translation(0, 0, 0))");
        run_script("setWeather(0.3, 0.4, 0.5)");
    }

    void use_rig()
    {
        const std::string values = std::to_string(draw(20)) + ", " + std::to_string(1 + draw(2)) + ")";
        const std::string start = "(" + rig + ", ";
        switch (draw(9))
        {
        case 0:
            return void(run_script("pressVehicleButton" + start + "'horn')"));
        case 1:
            return void(run_script("setVehicleKeypad" + start + "5, 0, 0, " + values));
        case 2:
            return void(run_script("setVehicleTank" + start + "10, 0, 0, " + values));
        case 3:
            return void(run_script("setVehicleBattery" + start + "20, 0, 0, 0.5)"));
        case 4:
            return void(run_script("setVehicleHopper" + start + "30, 0, 0, " + values));
        case 5:
            return void(run_script("setSeated(" + people[draw(people.size())] + ", " + rig + ", 40, 0, 0)"));
        case 6:
            return void(run_script("setVehicleWeapon" + start + "50, 0, 0, 0.5)"));
        case 7:
            return void(run_script("spawnVehicleRope" + start + "70, 0, 0, " + rig + ", 75, 0, 0, 7, 0)"));
        default:
            return void(run_script("setCharacterItem(" + people[draw(people.size())] + ", 2, 15, true)"));
        }
    }

    void fell_or_burn_tree()
    {
        c_tree_manager::tree_cell* const cell = scene.trees->find_cell(scene.trees->get_cell_coordinates({}));
        if (!cell)
            return;
        const uint32_t tree = static_cast<uint32_t>(draw(cell->trees.size()));
        if (draw(2) == 0)
            scene.trees->ignite_nearest_tree(scene, cell->get_tree_position(tree), 10);
        else
            scene.trees->on_explosion(scene, cell->get_tree_position(tree), 10, 1);
    }

    void mine_rock()
    {
        const auto rock = static_cast<uint16_t>(draw(scene.mineral_manager->rocks.size()));
        const uint32_t count = scene.mineral_manager->rocks[rock].count /= 2;
        network.send_to_remote_peers<c_server_to_client_event_sync_mineral_deposit>(rock, static_cast<int32_t>(count));
    }

    void act(simulated_machine& player)
    {
        const std::string vehicle = std::to_string(vehicles[draw(vehicles.size())]);
        switch (draw(16))
        {
        case 0:
            return void(run_script("spawnExplosion(" + draw_place(0, 5) + ", 1)"));
        case 1:
            return void(run_script("addDamage(" + vehicle + ", 60, 0, 0, 0)"));
        case 2:
            return void(run_script("spawnMeteor(" + draw_place() + ", 0.1, false)"));
        case 3:
            return void(run_script("spawnFire(" + draw_place(0, 5) + ", 1, 1, true, false, 0, 0)"));
        case 4:
            return void(run_script("setOilSpill(" + draw_place(0, 0) + ", 20)"));
        case 5:
            return void(run_script("spawnObject(" + draw_place() + ", " + std::to_string(2 + draw(50)) + ")"));
        case 6:
            return void(run_script("killCharacter(" + people[draw(people.size())] + ")"));
        case 7:
        case 8:
            return fell_or_burn_tree();
        case 9:
            return mine_rock();
        case 10:
        case 11:
            return use_interactable(player);
        default:
            return use_rig();
        }
    }

    void use_interactable(simulated_machine& player)
    {
        const c_scene_tile_definition* const tile = scene.tiles->find_simulating_definition({});
        std::vector<const c_scene_object_interactable*> targets;
        for (uint32_t i = 0; tile && i < 10000; ++i)
            if (c_scene_object* const object = tile->find_object(i); object && object->as_interactable())
                targets.push_back(object->as_interactable());
        if (targets.empty())
            return;
        const c_scene_object_interactable& target = *targets[draw(targets.size())];
        player.ask<c_client_to_server_request_teleport>(target.get_position());
        run(5);
        player.ask<c_client_to_server_request_use_interactable>(static_cast<int32_t>(target.object_index), true);
    }

    const uint32_t seed = std::getenv("SAME_WORLD_SEED") ? std::atoi(std::getenv("SAME_WORLD_SEED")) : 1;
    std::mt19937 random{seed};
    c_scene& scene = *server.application.scene;
    test_addon addon{*scene.scripts};
    std::vector<uint32_t> vehicles;
    std::vector<std::string> people;
    std::string rig;
};

} // namespace

TEST_F(same_world_slow, everybody_has_it_whenever_they_join)
{
    if (!std::getenv("SAME_WORLD_SEED"))
        GTEST_SKIP() << "runs only with SAME_WORLD_SEED=NUMBER";
    simulated_machine& early = join(10);
    populate();
    run(200);
    run_script("spawnTornado(matrix.translation(3000, 0, 0))");
    run_script("spawnTsunami(matrix.translation(9000, 0, 0), 0.5)");
    for (int i = 0; i < 120; ++i) // a minute
    {
        act(early);
        run(30);
    }
    run_script("setWeather(0, 0, 0)");
    EXPECT_TRUE(run_until([&] { return scene.env_data->meteors.empty(); }));
    run(600);

    simulated_machine& late = join(11);
    run(900); // limp bodies are still being drawn to their places
    expect_same_for({{&early, "a player who saw it all"}, {&late, "a player who joins late"}});

    const mm_vec3d home = shared_world::own(early).get_position();
    early.ask<c_client_to_server_request_teleport>(home + mm_vec3d{12000, 0, 0});
    run(240);
    early.ask<c_client_to_server_request_teleport>(home);
    run(400);
    expect_same_for({{&early, "a player who returns from 12 km away"}});
    server.save();
    const auto get_saved_world = [&] // without the vehicles and tiles that have yet to load
    {
        world_fields fields = get_world(server, /*only_live*/ false);
        std::erase_if(fields, [](const auto& field) { return !field.first.starts_with("/scene"); });
        return world_moments{fields};
    };
    const world_moments saved = get_saved_world();
    restart_server();
    expect_same(saved, get_saved_world(), "the restarted server",
                {// the ocean's time starts again, and players are characters until they return
                 "/scene/ocean", "/scene/oilspill.oilchunkindex", "/scene/dynamics/pseudodata/object.char",
                 "/scene/dynamics/pseudodata/object/char",
                 // their vehicles have yet to load
                 "/scene/ropes", "/scene/wildlife/fish"});
    simulated_machine& next = join(11);
    run(900); // limp bodies are still being drawn to their places
    expect_same_for({{&next, "a player on the restarted server"}});
}

struct every_component_slow : same_world_slow
{
    // A toggle button and a keypad feed each on/off and number input of the others.
    vehicle_design make_design()
    {
        std::vector<std::pair<mm_vec3i, e_logic_node_type>> inputs;
        vehicle_design design = design_with_every_definition(
            *scene.tech_tree,
            [&](const c_vehicle_component_definition& definition, const mm_vec3i& voxel)
            {
                for (const auto& [name, place] : {std::pair("button_toggle", &button),
                                                  {"button_keypad_small", &keypad},
                                                  {"gate_push_to_toggle", &toggle}})
                    if (definition.name == name)
                        *place = voxel;
                for (const c_logic_node_definition& node : definition.logic_nodes)
                    if (node.mode == e_logic_node_mode::input &&
                        (node.type == e_logic_node_type::on_off || node.type == e_logic_node_type::number))
                        inputs.emplace_back(voxel + node.position, node.type);
            });
        for (const auto& [voxel, type] : inputs)
            design.link(type == e_logic_node_type::on_off ? button : keypad, voxel, type);
        return design;
    }

    void switch_on_and_off(uint32_t vehicle)
    {
        for (int i = 0; i < 2; ++i)
        {
            for (const bool press : {true, false})
                network.send_to_all<c_server_to_client_event_use_vehicle_button>(
                    uint16_t{0}, c_component_address{vehicle, 0, button}, press, mm_vec3(), !press);
            run(60);
        }
    }

    mm_vec3i button, keypad, toggle;
};

// What a component keeps from earlier signals must reach those who weren't there.
TEST_F(every_component_slow, has_the_same_state_for_everybody)
{
    const mm_vec3d place = {0, 100, 0};
    server.settings.mode.infinite_batteries = true;
    simulated_machine& early = join(10);
    const uint32_t id = place_vehicle(make_rigid_transform(place, {}), make_design().to_xml());
    ASSERT_TRUE(run_until_loaded(id));
    run_script("setVehicleKeypad(" + std::to_string(id) + ", " + std::to_string(keypad.x) + ", " +
               std::to_string(keypad.y) + ", " + std::to_string(keypad.z) + ", 0.3)");
    for (int i = 0; i < 3; ++i)
        switch_on_and_off(id);
    const c_scene_vehicle& vehicle = *scene.local_vehicles->find_vehicle(id);
    EXPECT_EQ(vehicle_rig::get_output<float>(vehicle, keypad), 0.3f);
    EXPECT_TRUE(vehicle_rig::get_output<bool>(vehicle, toggle));
    simulated_machine& late = join(11);
    ASSERT_TRUE(run_until_loaded(id));
    run(600);
    expect_same_for({{&early, "a player who saw it all"}, {&late, "a player who joins late"}});

    early.ask<c_client_to_server_request_teleport>(place + mm_vec3d{12000, 0, 0});
    run(120);
    switch_on_and_off(id);
    early.ask<c_client_to_server_request_teleport>(place);
    run(600);
    expect_same_for({{&early, "a player who returns"}, {&late, "a player who stayed"}});

    server.save();
    restart_server();
    simulated_machine& next = join(11);
    ASSERT_TRUE(run_until_loaded(id));
    run(600);
    expect_same_for({{&next, "a player on the restarted server"}});
}

struct fallen_people : same_world_slow
{
};

// A hard fall pushes limbs through the ground, and those who join late build the bodies standing.
TEST_F(fallen_people, lie_on_the_ground_for_everybody)
{
    simulated_machine& early = join(10);
    for (int i = 0; i < 6; ++i)
        people.push_back(
            run_script("spawnCharacter(matrix.translation(" + std::to_string(4 + 1.5 * i) + ", 62, 6), 1)"));
    for (const std::string& id : people)
        run_script("killCharacter(" + id + ")");
    run(720);
    simulated_machine& late = join(11);
    run(400);
    for (const std::string& id : people)
        for (simulated_machine* const machine : {&server, &early, &late})
        {
            const c_scene_object_character* const person =
                shared_world::scene_of(*machine).dynamics->find_character(std::stoul(id));
            ASSERT_TRUE(person && !person->ragdoll.empty());
            for (const c_ragdoll::link& limb : person->ragdoll.links)
                EXPECT_NEAR(limb.body->transform.columns[3].xyz.y, person->get_position().y, 0.1)
                    << "limb " << limb.bone << " on machine " << machine->carrier.account;
        }
}

// They lie where a standing body would reach through the ground.
TEST_F(fallen_people, stay_above_the_ground_when_their_player_leaves_or_a_script_heals_them)
{
    simulated_machine& leaving = join(10);
    simulated_machine& healed = join(11);
    simulated_machine& witness = join(12);
    const uint32_t left = shared_world::id_of(leaving), stands = shared_world::id_of(healed);
    people = {std::to_string(left), std::to_string(stands),
              run_script("spawnCharacter(matrix.translation(4, 3, 6), 1)")};
    run(60);
    const double ground =
        scene.dynamics->find_character(left)->get_position().y - c_scene_object_character::half_height;
    for (const std::string& id : people)
        run_script("killCharacter(" + id + ")");
    run(120);
    stop_client(leaving);
    for (size_t i = 1; i < people.size(); ++i)
        run_script("setCharacterData(" + people[i] + ", 50, true, false)");
    run(300);
    for (const std::string& id : people)
        for (simulated_machine* const machine : {&server, &healed, &witness})
        {
            const c_scene_object_character& person = shared_world::copy_on(*machine, std::stoul(id));
            const double height = std::stoul(id) == left ? 0.15 : c_scene_object_character::half_height;
            EXPECT_EQ(person.is_ragdoll, std::stoul(id) == left);
            EXPECT_NEAR(person.get_position().y, ground + height, 0.15)
                << id << " on machine " << machine->carrier.account;
        }
}

// A limb that hangs over an edge isn't stuck.
TEST_F(fallen_people, lie_still_over_a_rail)
{
    join(10);
    place_vehicle(make_rigid_transform({6, 2.3, 8}, {}),
                  vehicle_design().fill({-24, 0, -1}, {24, 2, 1}).make_static().to_xml());
    run(30);
    for (int i = 0; i < 10; ++i)
        people.push_back(run_script("spawnCharacter(matrix.translation(" + std::to_string(1 + i) + ", 4, " +
                                    std::to_string(7.8 + 0.04 * i) + "), 1)"));
    for (const std::string& id : people)
        run_script("killCharacter(" + id + ")");
    run(600);
    std::map<std::string, std::pair<double, double>> heights;
    for (int tick = 0; tick < 180; ++tick)
    {
        run(1);
        for (const std::string& id : people)
        {
            const double y = scene.dynamics->find_character(std::stoul(id))->get_position().y;
            auto& [low, high] = heights.try_emplace(id, y, y).first->second;
            low = std::min(low, y);
            high = std::max(high, y);
        }
    }
    for (const auto& [id, range] : heights)
        EXPECT_LT(range.second - range.first, 0.1) << id;
}

TEST_F(fallen_people, keep_the_health_that_a_script_gives_them)
{
    simulated_machine& healed = join(10);
    const std::string id = std::to_string(shared_world::id_of(healed));
    run_script("killCharacter(" + id + ")");
    run(120);
    run_script("reviveCharacter(" + id + ")");
    run_script("setCharacterData(" + id + ", 90, true, false)");
    run(120);
    for (simulated_machine* const machine : {&server, &healed})
        EXPECT_NEAR(shared_world::scene_of(*machine).dynamics->find_object(std::stoul(id))->pseudo_health, 90, 1);
}
