// The emitter registry: lists of fires, heat, radiation, sounds, beacons and oil that objects publish and others
// sample.
//
// Most entries are shared: the owner keeps a handle and writes to it every tick, and the next update after it releases
// the handle removes the entry. Logic thread only; results of body tasks are added after they are joined.
#pragma once

#include <deque>

#include "environment/hazards/emitter_records.h"
#include "environment/hazards/fire_source.h"
#include "environment/hazards/meteors.h"
#include "foundation/containers/loose_tree.h"
#include "foundation/containers/shared_ptr.h"
#include "serialisation/world/environment_records.h"
#include "vehicle/framework/work_share.h"

class c_audio_loop_emitter;
class c_particle_manager;
class c_scene_ocean;
class c_tree_manager_base;
class c_vehicle_hull;

// A spatial index of records that have a position and a radius. Indexing follows insertion order.
template <class record> class c_hazard_field
{
public:
    using item = typename mm_loose_octree<record>::item;

    record& add(const record& value, float reach)
    {
        const mm_vec3d extent = {reach, reach, reach};
        return items.push_back(tree.insert(value.pos - extent, value.pos + extent, value))->payload;
    }
    void remove(uint32_t i) { tree.remove(items.take_at(i)); }
    void remove(const record& value)
    {
        for (uint32_t i = 0; i < items.size(); ++i)
        {
            if (&items[i]->payload == &value)
                return remove(i);
        }
    }
    void clear()
    {
        items.clear();
        tree.clear();
    }

    uint32_t size() const { return items.size(); }
    record& operator[](uint32_t i) { return items[i]->payload; }
    const record& operator[](uint32_t i) const { return items[i]->payload; }

    template <class function> void for_each_at(const mm_vec3d& point, function visit) const
    {
        mm_ring_queue<item*> found;
        tree.query_box(found, point, point);
        for (item* at : found)
            visit(at->payload);
    }

private:
    mm_ring_queue<item*> items;
    mm_loose_octree<record> tree{{}, 1024, 4};
};

// What searches through the lists of the registry, in turns if there is much to search.
enum class e_emitter_search
{
    lasers, // the distances that they measure
    laser_points,
    transponders,         // by locators
    transponder_register, // by transponders that are switched on
    noises,
    radar_targets,
    heat, // by vehicles and their sensors
    heat_at_characters,
    radiation, // by sensors
    radiation_at_characters,
    tools,   // the parts that they repair or press
    funnels, // the pieces that they collect
    players, // by player sensors
    count
};

class c_scene_emitter_registry
{
public:
    // Runs one tick, given the hulls of all loaded vehicles. Returns the ids of removed drill rods, which the caller
    // must send to the players.
    [[nodiscard]] mm_ring_queue<uint32_t> update(const c_scene_ocean& ocean,
                                                 const mm_ring_queue<const c_vehicle_hull*>& hulls);

    // Reads or writes the state stored in a save and sent to a joining player.
    void serialize_env_data(mm_archive& archive);

    c_search_turns& get_turns(e_emitter_search search) { return search_turns[static_cast<size_t>(search)]; }
    // Return whether it is the turn of one of the owner's searchers to call get_local_temperature or
    // get_radiation_level.
    bool may_sample_heat(uint64_t owner_key, e_emitter_search search = e_emitter_search::heat);
    bool may_sample_radiation(uint64_t owner_key, e_emitter_search search = e_emitter_search::radiation);

    // ---- Adding entries. The caller keeps the returned handle for as long as the entry should exist ----

    mm_shared_ptr<c_scene_fire_source> create_fire_effect(float size);
    mm_shared_ptr<c_scene_heat_source> add_heat_source();
    mm_shared_ptr<player_sensor_entry> add_logic_part_entry();
    mm_shared_ptr<c_scene_audio_capture> add_audio_capture();
    mm_shared_ptr<c_scene_audio_source> add_audio_source();
    mm_shared_ptr<c_scene_object_point> add_object_point(const mm_vec3d& position, c_pseudo_object* object);
    mm_shared_ptr<c_scene_steam_entry> add_steam_entry(const mm_mat4d& transform, const mm_aabb& box,
                                                       uint32_t accepted_types);
    mm_shared_ptr<c_scene_radiation_source> add_point_entry(const mm_vec3d& position, float strength);
    c_scene_influence_sphere& add_influence_sphere(float radius, const mm_vec3d& centre);
    // Adds an influence sphere for a sound that is playing, unless is_audible_list_closed is set.
    void add_audible_emitter(const c_audio_loop_emitter& sound);

    // Return the beacon at a vehicle's voxel, or the beacon of an item, creating it if needed.
    mm_shared_ptr<c_scene_transponder> get_transponder(int32_t vehicle_id, int32_t body_id, const mm_vec3i& voxel);
    mm_shared_ptr<c_scene_transponder> get_character_transponder(int32_t id);

    // Player sensors: once per tick, reset the counts and then count every live character. `kind` is its e_char_type,
    // and the last three arguments name its compartment, with a vehicle id of 0 outside. If there are too many sensors,
    // they take turns.
    void reset_sensor_counts();
    void count_character(uint32_t kind, const mm_vec3d& position, uint32_t vehicle_id, uint32_t body_id,
                         uint32_t compartment_index);

    float sample_max_intensity(const mm_vec3d& point) const; // Volcanic smoke density, from 0 (clear air) to 1.

    // ---- The lists ----

    const c_tree_manager_base* trees = nullptr; // Supplies the forest fire intensity.
    c_particle_manager* particles = nullptr;    // Must be set before a fire is created.
    c_scene_fire_list fire_sources;
    mm_ring_queue<mm_shared_ptr<c_scene_heat_source>> heat_sources;
    mm_ring_queue<mm_shared_ptr<player_sensor_entry>> logic_part_entries;
    mm_ring_queue<mm_shared_ptr<c_scene_audio_capture>> audio_captures;
    mm_ring_queue<mm_shared_ptr<c_scene_audio_source>> audio_sources;
    mm_ring_queue<mm_shared_ptr<c_scene_transponder>> transponders;
    mm_ring_queue<mm_shared_ptr<c_scene_object_point>> object_points;
    mm_ring_queue<mm_shared_ptr<c_scene_steam_entry>> steam_entries;
    mm_ring_queue<mm_shared_ptr<c_scene_radiation_source>> radiation_sources;
    mm_ring_queue<mm_shared_ptr<c_scene_volcanic_source>> volcanic_sources;
    mm_ring_queue<mm_shared_ptr<c_env_drill_rod>> drill_rods;
    // Oldest first. A busy world has tens of thousands, which a contiguous container would copy in one tick as it
    // grows.
    std::deque<c_scene_influence_sphere> influence_spheres;
    bool is_audible_list_closed = false;
    mm_ring_queue<c_scene_radar_return> radar_returns;
    std::vector<c_signal_source> radar_targets; // Collected by the first radar of a tick; see collect_radar_sources.
    mm_ring_queue<c_scene_vehicle_snapshot> vehicle_snapshots; // Rebuilt by every server update.
    std::vector<uint32_t> radar_detected_vehicles;             // Those already reported in this tick.
    mm_ring_queue<c_scene_laser_point> laser_points;           // Rebuilt every tick.
    mm_ring_queue<c_scene_engine_noise> engine_noises;         // Rebuilt every tick.
    mm_ring_queue<c_blast_marker> blast_markers;               // Rebuilt every tick.
    mm_ring_queue<c_scene_meteor> meteors;
    c_hazard_field<c_scene_fallout_spot> fallout_spots;
    c_hazard_field<c_scene_oil_deposit> oil_deposits;

private:
    void update_radar_returns();

    uint32_t water_check_countdown = 0; // Ticks until fires are next tested for submersion.
    std::array<c_search_turns, static_cast<size_t>(e_emitter_search::count)> search_turns;
    uint32_t tick = 0;                                                // counts the updates
    std::vector<mm_shared_ptr<player_sensor_entry>> counting_sensors; // The player sensors that this tick updates.
    uint32_t counted_characters = 0;                                  // In this tick.
};
