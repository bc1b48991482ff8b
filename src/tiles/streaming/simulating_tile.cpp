#include "tiles/streaming/simulating_tile.h"

#include "environment/weather/scene_weather.h"
#include "foundation/io/byte_stream.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/scenery_objects.h"
#include "scene/save/working_folder.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/volcano_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

float tile_noise(int32_t a, int32_t b, uint32_t seed)
{
    const float offset = static_cast<float>(seed);
    float sum = 0, amplitude = 0.5f;
    for (int32_t level = 5; level > 0; --level, amplitude /= 2)
    {
        const int32_t cell = 1 << level;
        const auto corner = [&](int32_t step_b, int32_t step_a)
        {
            const float i = static_cast<float>((b >> level) + step_b) + offset;
            const float j = static_cast<float>((a >> level) + step_a) + offset;
            return std::fmod(std::abs(std::sin(78.233f * i + 12.9898f * j) * 43758.546875f), 1.0f) * amplitude;
        };
        const auto fraction = [&](int32_t v) { return static_cast<float>(v & (cell - 1)) / static_cast<float>(cell); };
        sum += lerp(lerp(corner(0, 0), corner(0, 1), fraction(a)), lerp(corner(1, 0), corner(1, 1), fraction(a)),
                    fraction(b));
    }
    return sum;
}

c_simulating_tile::c_simulating_tile(const mm_vec2i& tile, const mm_string& path)
    : index(tile),
      definition_path(path),
      tile_noise_a(tile_noise(tile.x, tile.y, 83547384)),
      tile_noise_b(tile_noise(tile.x, tile.y, 13454268))
{
}

void c_simulating_tile::build_sea_floor(std::span<const c_island_position> islands)
{
    for (uint32_t slot = 0; slot < 4; ++slot)
    {
        quadrants[slot].compute_heights(get_quadrant_corner(index, slot), islands);
        quadrants[slot].create_collision_mesh();
    }
}

void c_simulating_tile::activate(c_scene& scene, const mm_buffer& state_file)
{
    mm_physics_scene& physics = *scene.physics;
    if (!definition_path.empty())
    {
        definition.place_in_world(scene, index);
        definition.resolve_links(scene);
        definition.pristine_state = definition.write_state(physics);
    }
    if (!state_file.empty())
        read_state_file(physics, state_file);

    for (const c_scene_object_tile_zone& zone : definition.mission_zones)
    {
        if (zone.zone_type == c_scene_object_tile_zone::audio_indoor)
            scene.weather->shelter_zones.push_back(
                {index, zone.inverse_transform, zone.inner_bounds, zone.outer_bounds});
    }
    link_lava_to_volcano(scene);

    for (c_tile_physics_quadrant& quadrant : quadrants)
    {
        quadrant.add_to_physics(physics);
        if (scene.resources)
            quadrant.create_graphics(*scene.resources);
    }
    if (get_game_mode_settings().unlock_all_islands)
        apply_purchases(physics);
}

void c_simulating_tile::link_lava_to_volcano(c_scene& scene)
{
    c_volcano_manager::volcano* const volcano = scene.volcano_manager->find_by_tile(index);
    for (c_scene_object_physics_static& object : definition.physics_statics)
        object.contact_tag.link = volcano;
    for (c_scene_object_physics_mesh_static& object : definition.physics_meshes)
        object.contact_tag.link = object.is_volcanic ? volcano : nullptr;
}

// Sea animals leave the world with the players who came near them. The others would stay forever, and each visit to
// the tile brings more.
static void remove_unmet_animals(const c_scene& scene, std::span<const uint32_t> animals)
{
    for (const uint32_t id : animals)
    {
        c_pseudo_object* const animal = scene.dynamics->find_object(id);
        if (!animal || animal->live)
            continue;
        animal->mark_for_removal();
        scene.range_table->request_purge();
    }
}

void c_simulating_tile::deactivate(c_scene& scene)
{
    remove_unmet_animals(scene, sea_animals);
    definition.release_resources(scene);
    mm_ring_queue<c_weather_shelter_zone>& shelters = scene.weather->shelter_zones;
    for (uint32_t i = shelters.size(); i-- > 0;)
    {
        if (shelters[i].tile == index)
            shelters.remove_at(i);
    }
    for (c_tile_physics_quadrant& quadrant : quadrants)
        quadrant.remove_from_physics(*scene.physics);
}

void c_simulating_tile::apply_purchases(mm_physics_scene& physics)
{
    for (c_scene_object_interactable& interactable : definition.interactables)
    {
        if (interactable.interact_type == c_scene_object_interactable::purchase)
            definition.apply_purchase(physics, interactable);
    }
}

// A state file holds the definition's path and the state. The states of other versions of the definition may follow,
// each with its size and this mark after it.
static constexpr uint32_t other_state_mark = 0x7453744f;
static constexpr size_t max_other_states = 8;

mm_buffer c_simulating_tile::write_state_file(mm_physics_scene& physics)
{
    mm_buffer file;
    if (definition.pristine_state.empty())
        return file;
    mm_string path = definition_path;
    uint32_t size = sizeof(uint16_t) + path.size() + definition.pristine_state.size;
    for (const mm_buffer& state : other_states)
        size += state.size + 2 * sizeof(uint32_t);
    file.resize(size);
    mm_byte_stream stream(file, true);
    stream.serialize(path);
    definition.serialize_state(physics, stream);
    for (const mm_buffer& state : other_states)
    {
        for (uint8_t byte : state)
            stream.serialize(byte);
        uint32_t mark = other_state_mark;
        size = state.size;
        stream.serialize(size, mark);
    }
    return file;
}

// Splits the last state from the file.
static bool take_other_state(mm_buffer& file, mm_buffer& state)
{
    constexpr uint32_t trailer_size = 2 * sizeof(uint32_t);
    if (file.size < trailer_size)
        return false;
    uint32_t trailer[2];
    std::memcpy(trailer, file.data + file.size - trailer_size, trailer_size);
    const auto [size, mark] = trailer;
    if (mark != other_state_mark || size > file.size - trailer_size)
        return false;
    const uint32_t start = file.size - trailer_size - size;
    state = mm_buffer(file.data + start, size);
    file = mm_buffer(file.data, start);
    return true;
}

void c_simulating_tile::read_state_file(mm_physics_scene& physics, mm_buffer state_file)
{
    for (mm_buffer state; other_states.size() < max_other_states && take_other_state(state_file, state);)
        other_states.insert(other_states.begin(), std::move(state));
    other_states.insert(other_states.begin(), std::move(state_file));
    for (auto state = other_states.begin(); state != other_states.end(); ++state)
    {
        mm_byte_stream stream(*state, false);
        mm_string path;
        stream.serialize(path);
        if (path != definition_path || stream.bytes_left != definition.pristine_state.size)
            continue;
        definition.serialize_state(physics, stream);
        other_states.erase(state);
        return;
    }
    if (other_states.size() > max_other_states)
        other_states.pop_back();
    // The file has no checksum, so one that was cut off looks like that of another version of the island.
    mm_byte_stream newest(other_states.front(), false);
    mm_string path;
    newest.serialize(path);
    const mm_string file = get_tile_file_path(index).substr(std::string_view(working_folder::path).size() + 1);
    log_once(
        "The file \"%s\" is damaged%s. The own doors and movable parts of the island \"%s\" start as new. The save "
        "keeps their old state; a backup may have a whole file.",
        file.c_str(), path.view().ends_with(".xml") ? ", or the island has changed since the save" : "",
        definition_path.c_str());
}

float c_simulating_tile::get_sea_floor_height(double x, double z) const
{
    const c_quadrant_position at(index, x, z);
    return quadrants[at.slot].get_height(at.cell_x, at.cell_z);
}
