// Radars and sonars, which report up to eight contacts on a composite output.
//
// Contact k, from 0, sets on/off channel k + 1 and the numbers 4k + 1 to 4k + 4: distance, azimuth and elevation in
// turns from the component's front, and strength.
#pragma once

#include "logic/blocks/sensor_contacts.h"
#include "vehicle/components/crew/crew_component.h"

class c_contact_sensor_component : public c_crew_component
{
public:
    static constexpr uint32_t max_reported_contacts = 8;

    void reset() override { contacts.clear(); }

    std::vector<c_sensor_contact> contacts; // of this tick, strongest first
    c_vehicle_logic_slot_output_composite output;
    c_vehicle_electric_slot electric;

protected:
    // Replaces `contacts` with the sources in range and computes their bearings.
    void gather_contacts(const std::vector<c_signal_source>& sources, float range, uint32_t own_vehicle_id);
    void report_contacts();
    std::vector<required_link> list_required_links() const override { return {{&electric, electric_not_connected}}; }
};

class c_scene_vehicle_component_radar final : public c_contact_sensor_component
{
public:
    enum class e_radar_sweep_mode : uint32_t
    {
        fixed = 0,
        rotating = 1
    };
    static constexpr float default_fov = 0.02f;

    float get_effective_range() const; // meters; a narrower field reaches farther

    uint32_t get_type() const override { return 56; }
    c_scene_vehicle_component_radar* as_radar() override { return this; }
    void register_slots() override { set_slots({&output}, &electric); }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override;
    void update(const c_component_tick& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    e_radar_sweep_mode sweep_mode = e_radar_sweep_mode::rotating;
    float fov_x = default_fov, fov_y = default_fov; // turns, 0.01 to 0.25
    float sweep_angle = 0;                          // turns, -0.5 to 0.5

private:
    void keep_visible_contacts(const c_component_tick& context);
};

// Hears engines and pings while it is under water.
class c_scene_vehicle_component_sonar final : public c_contact_sensor_component
{
public:
    uint32_t get_type() const override { return 57; }
    c_scene_vehicle_component_sonar* as_sonar() override { return this; }
    void register_slots() override { set_slots({&ping_input, &output}, &electric); }
    void register_update_lists(c_component_update_lists& lists) override;
    void register_emitters(const c_component_tick& context) override;
    void update(const c_component_tick& context) override;

    bool is_pinging = false;
    c_vehicle_logic_slot_input_bool ping_input;
};
