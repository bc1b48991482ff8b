// The things that radars and sonars can detect, and the filters that turn them into contacts.
#pragma once

#include <span>
#include <vector>

#include "environment/hazards/emitter_records.h"

class c_scene_ocean;
struct c_component_tick;
struct mm_physics_scene_object;

struct c_sensor_contact
{
    mm_physics_scene_object* object = nullptr; // only valid during the update that found it
    mm_vec3d position;
    float distance = 0;
    float strength = 0;
    float azimuth = 0, elevation = 0; // turns; filled in by the sensor
};

// Returns the physics objects, the chaff and the unloaded vehicles that a radar can see. Loose objects, the parts of
// components and attached characters are left out. All radars of a tick share the list.
const std::vector<c_signal_source>& collect_radar_sources(const c_component_tick& context);

// These append a contact for each source that qualifies. A nonzero `own_vehicle_id` excludes that vehicle.
void gather_sensor_contacts_in_range(const std::vector<c_signal_source>& sources, const mm_vec3d& origin, float range,
                                     std::vector<c_sensor_contact>& contacts, uint32_t own_vehicle_id);
// The volume is what lies above all planes. Weak sources are left out.
void gather_sensor_contacts_in_volume(const std::vector<c_signal_source>& sources, std::span<const mm_plane> planes,
                                      const mm_vec3d& origin, std::vector<c_sensor_contact>& contacts,
                                      uint32_t own_vehicle_id);

// A sonar works only when it is fully submerged, and a radar when it is fully clear of the water.
bool is_in_working_medium(const mm_vec3d& position, const c_scene_ocean& ocean, bool is_sonar);
// How many targets a sensor looks for in one tick. So many that nothing hides are never reported.
inline constexpr uint32_t max_sensor_rays = 100;

// Returns whether the target reaches into the sensor's medium and nothing hides it. The sensor's own vehicle doesn't.
bool is_visible_to_sensor(const mm_vec3d& origin, const c_sensor_contact& target, bool is_sonar,
                          const c_component_tick& context);

// Sorts the strongest first and keeps the order of equally strong contacts.
void sort_sensor_contacts(std::vector<c_sensor_contact>& contacts);
