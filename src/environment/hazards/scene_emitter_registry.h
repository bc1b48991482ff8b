// Where the things of the world tell others that they are there: fires, heat, radiation, sounds, beacons, oil.
//
// Most entries are shared: whoever adds one keeps a handle and writes to it every tick, and once it lets go the entry
// leaves with the next update. Logic thread only; what a vehicle's task finds out is added here after its end.
#pragma once

#include "environment/hazards/emitter_records.h"
#include "environment/hazards/fire_source.h"
#include "foundation/containers/loose_tree.h"
#include "foundation/containers/shared_ptr.h"
#include "serialisation/world/environment_records.h"

class c_particle_manager;
class c_scene_ocean;
class c_tree_manager_base;
class c_vehicle_hull;

// Records with a place and a reach, found by a point in the world. It keeps the order in which they were added.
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

class c_scene_emitter_registry
{
public:
    // Once a tick, with the hulls of all loaded vehicles. Returns the ids of drill rods that are gone: the players must
    // be told.
    [[nodiscard]] mm_ring_queue<uint32_t> update(const c_scene_ocean& ocean,
                                                 const mm_ring_queue<const c_vehicle_hull*>& hulls);

    void serialize_env_data(mm_archive& archive); // what a save and a joining player get

    // ---- Adding. The handle is the caller's share ----

    mm_shared_ptr<c_scene_fire_source> create_fire_effect(float size);
    mm_shared_ptr<c_scene_heat_source> add_heat_source();
    mm_shared_ptr<c_scene_logic_part_entry> add_logic_part_entry();
    mm_shared_ptr<c_scene_audio_capture> add_audio_capture();
    mm_shared_ptr<c_scene_audio_source> add_audio_source();
    mm_shared_ptr<c_scene_object_point> add_object_point(const mm_vec3d& position, c_pseudo_object* object);
    mm_shared_ptr<c_scene_steam_entry> add_steam_entry(const mm_mat4d& transform, const mm_aabb& box,
                                                       uint32_t accepted_types);
    mm_shared_ptr<c_scene_radiation_source> add_point_entry(const mm_vec3d& position, float strength);
    c_scene_influence_sphere& add_influence_sphere(float radius, const mm_vec3d& centre);

    // The beacon of that place on a vehicle, and the one of a thing. Made when there is none.
    mm_shared_ptr<c_scene_transponder> get_transponder(int32_t vehicle_id, int32_t body_id, const mm_vec3i& voxel);
    mm_shared_ptr<c_scene_transponder> get_character_transponder(int32_t id);

    float sample_max_intensity(const mm_vec3d& point) const; // of volcanoes: 0 clear air to 1

    // ---- The lists ----

    const c_tree_manager_base* trees = nullptr; // theirs is the forest fire
    c_particle_manager* particles = nullptr;    // theirs are flames, smoke and flares; set before anything burns
    c_scene_fire_list fire_sources;
    mm_ring_queue<mm_shared_ptr<c_scene_heat_source>> heat_sources;
    mm_ring_queue<mm_shared_ptr<c_scene_logic_part_entry>> logic_part_entries;
    mm_ring_queue<mm_shared_ptr<c_scene_audio_capture>> audio_captures;
    mm_ring_queue<mm_shared_ptr<c_scene_audio_source>> audio_sources;
    mm_ring_queue<mm_shared_ptr<c_scene_transponder>> transponders;
    mm_ring_queue<mm_shared_ptr<c_scene_object_point>> object_points;
    mm_ring_queue<mm_shared_ptr<c_scene_steam_entry>> steam_entries;
    mm_ring_queue<mm_shared_ptr<c_scene_radiation_source>> radiation_sources;
    mm_ring_queue<mm_shared_ptr<c_scene_volcanic_source>> volcanic_sources;
    mm_ring_queue<mm_shared_ptr<c_env_drill_rod>> drill_rods;
    mm_ring_queue<c_scene_influence_sphere> influence_spheres;
    mm_ring_queue<c_scene_radar_return> radar_returns;
    mm_ring_queue<c_scene_laser_point> laser_points;   // of the tick
    mm_ring_queue<c_scene_engine_noise> engine_noises; // of the tick
    mm_ring_queue<c_blast_marker> blast_markers;       // of the tick
    mm_ring_queue<c_env_meteor> meteors;
    c_hazard_field<c_scene_fallout_spot> fallout_spots;
    c_hazard_field<c_env_oil> oil_deposits;

private:
    void update_radar_returns();

    uint32_t water_check_countdown = 0; // ticks until fires are next looked at for water
};
