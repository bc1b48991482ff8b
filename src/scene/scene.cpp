#include "scene/scene.h"

#include <cstring>

#include "audio/audio_environment_manager.h"
#include "audio/audio_positional_manager.h"
#include "audio/music_state.h"
#include "audio/sound_bank.h"
#include "characters/skeleton_library.h"
#include "environment/drawing/environment_resources.h"
#include "environment/hazards/flares_and_lights.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/particles/particle_groups.h"
#include "environment/particles/particle_manager.h"
#include "environment/particles/water_trails.h"
#include "environment/sky/scene_clouds.h"
#include "environment/sky/scene_lightning.h"
#include "environment/sky/scene_sky.h"
#include "environment/sky/scene_weather_particles.h"
#include "environment/weather/scene_weather.h"
#include "foundation/assert.h"
#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/io/state_file.h"
#include "foundation/log.h"
#include "foundation/threads/task_thread.h"
#include "foundation/threads/world_access.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "physics/physics_scene.h"
#include "platform/application_data.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "scene/contacts/collision_log.h"
#include "scene/contacts/contact_log.h"
#include "scene/contacts/physics_step_task.h"
#include "scene/contacts/tow_log.h"
#include "scene/ladder_list.h"
#include "scene/save/save_task.h"
#include "scene/save/working_folder.h"
#include "scene/sky_state.h"
#include "scene/streaming/world_sync.h"
#include "scene/track_graph.h"
#include "scene/vehicle_overload.h"
#include "scene/world_clock.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/addons/addon_spawned_component.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "tiles/map_data.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/streaming/simulating_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "tiles/volcano_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/framework/definition/definition_library.h"
#include "vehicle/framework/mesh/component_resources.h"
#include "wildlife/creatures/creature_definition.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectiles.h"

c_scene::c_scene() : music_state(init_music_state())
{
    build_world();
    physics_thread = std::make_unique<mm_task_thread>("physics");
    streaming_thread = std::make_unique<mm_task_thread>("streaming");
}

c_scene::~c_scene()
{
    physics->join_step(); // before the step's task and thread are destroyed
}

void c_scene::build_world()
{
    const auto build = [](auto& member)
    {
        using type = typename std::remove_reference_t<decltype(member)>::element_type;
        member = std::make_unique<type>();
    };
    build(vehicles);
    build(range_table);
    build(scripts);
    script_ui_id_counter = 0;
    test_location = {};
    build(sky);
    build(weather_particles);
    build(clouds);
    build(lightning);
    build(particle_groups);
    build(ambient_field);
    build(wildlife);
    build(positional_audio);
    if (!environment_audio) // stays stopped until the next session starts
        build(environment_audio);
    if (!sound_bank) // interned names persist across sessions
        build(sound_bank);
    build(sky_state);
    build(local_vehicles);
    build(overload_guard);
    build(tow_log);
    build(collision_log);
    build(machinery);
    build(particles);
    build(map_data);
    build(water_trails);
    build(projectiles);
    build(explosions);
    ropes = std::make_unique<c_scene_ropes>(*local_vehicles);
    local_vehicles->ropes = ropes.get();
    build(dynamics);
    build(ladders);
    build(track_graph);
    build(skeletons);
    build(tiles);
    build(contacts);
    build(physics);
    physics_task = std::make_unique<update_thread_task>(*physics);
    build(ocean);
    build(trees);
    build(weather);
    build(clock);
    build(env_data);
    build(flares_and_lights);
    build(volcano_manager);
    build(mineral_manager);
    build(oil_spill);
    build(missions_global);
    cargo.clear();
    build(microprocessors);
    if (!tech_tree) // definitions persist across sessions
        build(tech_tree);
    local_player = nullptr;
    is_local_appearance_ready = false;
    build(game_data);
    resources = nullptr;
    environment_resources.reset();
    component_resources.reset();
    movable_resources.reset();
}

void c_scene::start_session(mm_file_system& files, const c_application_data& session)
{
    mm_assert(may_use_world());
    this->files = &files;
    fill_sound_bank(*sound_bank);
    *environment_audio = {};
    clock->world_seed = session.seed;
    restore_clock();

    physics->init(this, on_physics_substep);

    uint32_t random_state = session.seed;
    ocean->start_session(random_state, tiles->island_map.data);
    weather->load_climate_noise(files);
    sky_state->lightning_random_state = session.seed;
    sky_state->choose_sounds(*sound_bank);
    sky->initialise(mm_vec3{88, 50, 28} / 255, mm_vec3{53, 138, 204} / 255, random_state);
    weather_particles->initialise(random_state);
    lightning->initialise();
    clouds->initialise(session.seed);
    particles->load_definitions(files);
    env_data->trees = trees.get();
    env_data->particles = particles.get();
    tech_tree->load_definitions(files);
    microprocessors->refresh(files);
    skeletons->open(files, nullptr);
    load_animal_skeletons(*skeletons);
    if (is_arid_content_enabled())
        load_creature_skeletons(*skeletons);
    if (session.wildlife_enabled)
        wildlife->load_models(*this);
    oil_spill->start_session();
    ambient_field->initialise();
}

void c_scene::set_world_seed(uint32_t seed)
{
    mm_assert(may_use_world());
    sky_state->lightning_random_state = seed;
    if (std::exchange(clock->world_seed, seed) == seed)
        return;
    uint32_t random_state = seed; // drawn from in the same order as in start_session
    ocean->reseed(random_state);
    sky->initialise(sky->first_color, sky->second_color, random_state);
    weather_particles->initialise(random_state);
    clouds->initialise(seed);
    if (environment_resources)
        environment_resources->send_stars(*sky);
}

void c_scene::create_resources(mm_file_system& files, c_resource_manager_deferred& resources)
{
    mm_assert(may_use_world());
    this->resources = &resources;
    environment_resources = std::make_unique<c_environment_resources>(files, resources, *sky);
    component_resources = std::make_unique<c_component_resources>(*tech_tree, resources);
    movable_resources = std::make_unique<c_movable_resources>(c_movable_resources{files, resources});
    tech_tree->intern_sound_names(*sound_bank);
    oil_spill->create_textures(resources);
    local_vehicles->is_drawn = true;
    skeletons->open(files, &resources);
    if (wildlife->active)
        wildlife->load_models(*this);
    ropes->resources = &resources;
}

void c_scene::clear_session()
{
    mm_assert(may_use_world());
    scripts->call_on_destroy();
    physics->join_step();
    build_world();
}

// Locators find a lying transponder from anywhere, also while it is unloaded.
static void register_item_transponders(const c_scene& scene)
{
    for (const std::unique_ptr<c_pseudo_object>& object : scene.dynamics->objects)
    {
        if (object->type != e_dynamic_object_type::item || !object->item.is_active ||
            object->item.item != c_item_data::inventory_equipment_transponder)
            continue;
        object->item_beacon = scene.env_data->get_character_transponder(static_cast<int32_t>(object->id));
        object->item_beacon->position = object->get_position();
    }
}

bool c_scene::load_scene_file(mm_file_system& files)
{
    mm_string text;
    mm_archive archive(e_archive_format::xml, false);
    if (!files.read_user_text_file(working_folder::scene_file, text) || !archive.load_text(text) ||
        !archive.begin_object("scene"))
        return false;
    version = 0;
    serialize(archive);
    if (std::exchange(version, saved_version) != saved_version)
        return false;

    if (is_arid_content_enabled())
        load_creature_skeletons(*skeletons);
    load_oil_spill_state(files);
    for (const std::unique_ptr<c_vehicle_record>& vehicle : vehicles->records)
        register_vehicle_transponders(*vehicle);
    dynamics->register_all();
    register_item_transponders(*this);
    ropes->drop_saved_held_ropes();
    restore_clock();
    sky_state->rebuild_keyframes();
    return true;
}

void c_scene::register_vehicle_transponders(const c_vehicle_record& vehicle)
{
    for (const c_active_transponder& stored : vehicle.active_transponders)
    {
        if (stored.body_id == c_active_transponder::no_body && !stored.is_transmitting)
            continue;
        const mm_shared_ptr<c_scene_transponder> beacon =
            env_data->get_transponder(static_cast<int32_t>(stored.vehicle_global_id),
                                      static_cast<int32_t>(stored.body_id), stored.voxel_position);
        beacon->position = stored.position;
    }
}

// Reads a state file. These are written as plain bytes, but the compressed form with a digest is accepted too.
static bool read_state_bytes(mm_file_system& files, const mm_string& path, mm_buffer& bytes)
{
    if (!files.read_user_file(path, bytes))
    {
        log_line("The save lacks the file \"%s\". Its contents are reset. A backup may have it.",
                 std::strrchr(path.c_str(), '/') + 1);
        return false;
    }
    if (mm_buffer unpacked; unpack_verified_buffer(bytes.data, bytes.size, unpacked))
        bytes = std::move(unpacked);
    return true;
}

// Returns whether the whole state was read. If not, the next save doesn't replace the file.
static bool is_state_complete(mm_file_system& files, const mm_byte_stream& stream, const char* path)
{
    if (stream.has_failed())
        set_damaged_file_aside(files, path, "What is missing from it is reset.");
    return !stream.has_failed();
}

bool c_scene::load_tree_state(mm_file_system& files)
{
    mm_buffer bytes;
    if (!read_state_bytes(files, working_folder::tree_state_file, bytes))
        return false;
    mm_byte_stream stream(bytes, false);
    trees->read_tree_states(*this, stream);
    return is_state_complete(files, stream, working_folder::tree_state_file);
}

bool c_scene::load_oil_spill_state(mm_file_system& files)
{
    mm_buffer bytes;
    if (!read_state_bytes(files, working_folder::oil_spill_state_file, bytes))
        return false;
    mm_byte_stream stream(bytes, false);
    oil_spill->serialize_data(stream);
    return is_state_complete(files, stream, working_folder::oil_spill_state_file);
}

void c_scene::set_up_tile_world(const c_application_data& session, bool is_new_world)
{
    mm_assert(may_use_world());
    if (is_new_world)
        tiles->seed = session.seed;
    if (session.is_bare_ocean)
        return;
    tiles->load_tile_library(*files, resources);
    if (g_is_server)
        tiles->build_world_layout(*this, tiles->seed, is_new_world);
    track_graph->merge_close_nodes();
    track_graph->finish_edges();
    volcano_manager->load_heightmaps(*files, resources);
}

float c_scene::sea_floor_height_at(const mm_vec3d& position) const
{
    const c_pseudo_data_tile* const tile = tiles->find_tile_at(position);
    return tile && tile->is_simulating() ? tile->get_instance()->get_sea_floor_height(position.x, position.z) : 0;
}

void c_scene::reset_missions(mm_file_system& files, const c_application_data& session)
{
    version = saved_version;
    game_data->reset(session.playlists);
    restore_clock();
    if (!g_is_server)
        return;
    if (!session.is_bare_ocean)
        tiles->spawn_initial_pseudo_objects(*this);
    missions_global->scan_addon_folders(files, game_data->active_playlists);
    game_data->active_playlists = missions_global->enabled_paths; // keeps addon indices stable across loads
}

void c_scene::restore_clock()
{
    clock->prepare();
    clock->restore(*game_data);
}

void c_scene::serialize(mm_archive& archive)
{
    mm_assert(may_use_world());
    archive.serialize("version", version);
    if (version != saved_version)
        return;
    archive.serialize("dlc", dlc);
    if (!archive.is_writing()) // first, because creatures are dropped while their content is disabled
        get_content_pack_flags() = {(dlc & 1) != 0, (dlc & 2) != 0};

    const auto serialize_element = [&](const char* name, auto&& serialize_content)
    {
        if (archive.begin_object(name))
        {
            serialize_content();
            archive.end_object();
        }
    };
    archive.serialize("game_data", *game_data, get_game_settings());
    serialize_element("tiles", [&] { tiles->serialize_progress(archive); });
    archive.serialize("vehicles", *vehicles);
    archive.serialize("dynamics", *dynamics);
    archive.serialize("weather", *weather);
    archive.serialize("missions_global", *missions_global);
    serialize_element("ocean", [&] { ocean->serialize_tsunami(archive); });
    serialize_element("tech_tree", [&] { tech_tree->serialize_research_state(archive); });
    if (!archive.is_writing())
        cargo.clear();
    archive.serialize_items("cargo", "zone", cargo.size(),
                            [&](uint32_t i)
                            {
                                if (!archive.is_writing())
                                    cargo.push_back(std::make_unique<c_addon_spawned_component>());
                                cargo[i]->serialize(archive);
                            });
    archive.serialize("ropes", *ropes);
    serialize_element("env_data", [&] { env_data->serialize_env_data(archive); });
    archive.serialize("volcano_manager", *volcano_manager);
    archive.serialize("mineral_manager", *mineral_manager);
    if (archive.begin_object("wildlife"))
    {
        wildlife->serialize(archive, *physics);
        archive.end_object();
    }
    serialize_element("oil_spill", [&] { oil_spill->serialize_settings(archive); });

    serialize_element("test_location", [&] { serialize_test_location(archive); });
    archive.serialize("scripts", *scripts);
    archive.serialize("script_ui_id_counter", script_ui_id_counter);
}

// The three lists share one element name, so they are told apart by position.
void c_scene::serialize_test_location(mm_archive& archive)
{
    constexpr const char* container_name = "test_location";
    const std::pair<const char*, mm_ring_queue<uint32_t>*> lists[] = {
        {"vehicle", &test_location.vehicles}, {"object", &test_location.objects}, {"zone", &test_location.zones}};
    const mm_xml_node* container =
        archive.is_writing() ? nullptr : mm_xml_document::first_child(archive.node(), container_name);
    for (const auto& [item_name, list] : lists)
    {
        if (archive.is_writing() || archive.is_binary())
        {
            archive.serialize_list(container_name, item_name, *list);
            continue;
        }
        list->clear();
        for (mm_xml_node* item = mm_xml_document::first_child(container, item_name); item;
             item = mm_xml_document::next_sibling(item, item_name))
            archive.serialize_u32(item, "value", list->emplace_back());
        container = container ? mm_xml_document::next_sibling(container, container_name) : nullptr;
    }
}
