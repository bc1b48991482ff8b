// Lights, and the base class that they share with indicator lamps.
#pragma once

#include "render/base/camera.h"
#include "render/base/resources/owned_resource.h"
#include "vehicle/components/crew/crew_component.h"

// The renderer finds these through as_light and as_indicator.
class c_light_source_component : public c_crew_component
{
public:
    // Places the light for this frame. `body_transform` maps the body's voxel grid, in meters, to the world.
    void update_transforms(const mm_mat4d& body_transform);
    float get_intensity(bool editor_view) const { return editor_view ? 1 : is_on ? power : 0; }
    mm_color8 get_color() const;

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override { is_on = false; }
    bool has_dynamic_render() const override { return true; }
    bool is_deferred_render() const override { return true; }

    bool is_on = false; // switched on and powered
    bool is_flare_off = false;
    mm_mat4d transform, previous_transform; // the light shines along z

    c_vehicle_logic_slot_input_bool switch_input;
    c_vehicle_electric_slot electric;

protected:
    void update_light();
    // Returns the light's rotation away from its rest pose, in unmirrored definition space.
    virtual mm_mat4d get_swivel() const { return {}; }
    std::vector<required_link> list_required_links() const override;

private:
    float power = 0; // 0 to 1
    bool has_transform = false;
};

class c_scene_vehicle_component_light : public c_light_source_component
{
public:
    // Only in a process that draws.
    struct spot_resources
    {
        mm_camera_perspective camera; // the renderer sets its transform
        mm_mat4d cone_transform;      // scales a cone of length and radius 1 along z to the light's extent
        c_owned_texture ies_texture;  // empty if the definition names none
    };

    bool is_spot() const;
    mm_vec3 get_axis() const { return vec3_init_from_vec3d(transform.columns[2].xyz); } // after update_transforms

    uint32_t get_type() const override { return 10; }
    c_scene_vehicle_component_light* as_light() override { return this; }
    void register_slots() override { set_slots({&switch_input}, &electric); }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void create_resources(c_resource_manager_deferred& resources) override;
    void release_resources(c_resource_manager_deferred& resources) override { spot.reset(); }
    void update(const c_component_tick& context) override { update_light(); }
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_world_transform, const c_component_render_options& options) override;

    bool is_infrared = false; // visible only with night vision
    std::unique_ptr<spot_resources> spot;
};

// A light that swivels between the definition's two angles as its number input goes from -1 to 1.
class c_scene_vehicle_component_light_dynamic final : public c_scene_vehicle_component_light
{
public:
    uint32_t get_type() const override { return 11; }
    void register_slots() override { set_slots({&switch_input, &rotation_input}, &electric); }

    c_vehicle_logic_slot_input_f32 rotation_input;

private:
    mm_mat4d get_swivel() const override;
};
