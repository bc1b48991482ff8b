// Measures straight rows of like components: the rails of grippers, and the tracks of sliders with extender pieces.
#include "physics/physics_scene.h"
#include "vehicle/body/links/signed_axes.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/components/propulsion/joints/multibody.h"

// Counts the cells next to `start` that hold an aligned component for which take(component) returns true.
template <class function>
static int32_t count_row_cells(const c_scene_vehicle_component_base& start, const mm_vec3i& step, function take)
{
    for (int32_t count = 0;; ++count)
    {
        c_scene_vehicle_component_base* const next =
            start.body->find_component_at_voxel(start.voxel_position + vec3i_scaled(step, count + 1));
        if (!next || !next->has_valid_rotation() || get_signed_axis(*next, 1) != get_signed_axis(start, 1) ||
            vec3i_dot(get_signed_axis(*next, 2), step) == 0 || !take(*next))
            return count;
    }
}

void c_scene_vehicle_body::build_connector_rails()
{
    for (c_scene_vehicle_component_base* component : dynamic_components)
    {
        c_scene_vehicle_component_connector* const root = component->as_connector();
        if (!root || root->get_connector_type() != e_connector_type::rail || root->rail_root ||
            !root->has_valid_rotation())
            continue;
        const auto take = [root](c_scene_vehicle_component_base& next)
        {
            const bool is_segment = &next.definition->get_variant(0) == &root->definition->get_variant(0);
            if (is_segment)
                next.as_connector()->rail_root = root;
            return is_segment;
        };
        const mm_vec3i axis = get_signed_axis(*root, 2);
        const float ahead = voxel_size * (0.5f + static_cast<float>(count_row_cells(*root, axis, take)));
        const float behind =
            voxel_size * (0.5f + static_cast<float>(count_row_cells(*root, vec3i_negated(axis), take)));
        root->rail_root = root;
        // The slider's position grows against the rail's axis.
        root->slide_min = -ahead;
        root->slide_max = behind;
        root->rail_start = root->get_body_position() - vec3i_to_vec3(axis) * behind;
        root->rail_end = root->get_body_position() + vec3i_to_vec3(axis) * ahead;
    }
}

void c_scene_vehicle_body::set_slider_limits(mm_physics_scene& physics)
{
    for (c_scene_vehicle_component_base* component : dynamic_components)
    {
        const c_scene_vehicle_component_multibody* const slider = component->as_multibody();
        const std::string_view extender = component->definition->settings->extender_name;
        if (!slider || extender.empty() || !slider->joint || !slider->is_slider() || !slider->has_valid_rotation())
            continue;
        const auto take = [&](const c_scene_vehicle_component_base& next)
        { return next.definition->name == slider->definition->name || next.definition->name == extender; };
        const mm_vec3i axis = slider->rotation.columns[2];
        physics.set_constraint_slider_linear_limits(
            -voxel_size * static_cast<float>(count_row_cells(*slider, axis, take)),
            voxel_size * static_cast<float>(count_row_cells(*slider, vec3i_negated(axis), take)), slider->joint);
    }
}
