#include "editor/vehicle/editor_paint.h"

#include "foundation/math/values.h"
#include "vehicle/components/crew/indicator.h"
#include "vehicle/components/crew/instrument_panel.h"
#include "vehicle/components/machinery/sign.h"

// A paintable place: a surface, or else a color zone of a mesh.
struct c_editor_paint::spot
{
    c_editor_component* component = nullptr;
    mm_vec3i voxel;
    mm_vec3d point; // in the world
    std::optional<uint32_t> surface;
    mm_color8 zone_key = {255, 255, 255, 255}; // the vertex color of the mesh there
};

namespace
{
bool covers_whole_side(const c_vehicle_component_surface& surface)
{
    return surface.shape == 1 || (surface.shape >= 3 && surface.shape <= 5);
}

bool is_paint_key(mm_color8 color, int32_t red)
{
    return std::abs(color.r - red) <= 2 && std::abs(color.g - 125) <= 2 && color.b <= 2;
}

// Returns whether the part has a light whose color only the additive mode sets.
bool shines_in_own_color(c_editor_component& component)
{
    const c_scene_vehicle_component_indicator* const indicator = component.as_indicator();
    return component.as_light() || component.as_composite() ||
           (indicator && indicator->is_lamp() &&
            component.definition->settings->indicator_type != indicator_warning_light);
}

bool is_canvas(c_editor_component& component, const std::optional<uint32_t>& surface)
{
    return surface && component.as_sign() &&
           component.get_surfaces()[*surface].orientation == (component.definition->mirror_bits & 2 ? 3 : 2);
}
} // namespace

std::optional<c_editor_paint::spot> c_editor_paint::find_spot(const c_editor_pick& pick, bool takes_hidden_faces) const
{
    const auto along_ray = [&](float distance)
    { return pick.ray.origin + vec3d_init_from_vec3(pick.ray.direction * distance); };
    for (const c_vehicle_voxel_hit& hit : pick.hits)
    {
        c_editor_component& component = *hit.component;
        const c_vehicle_component_definition& definition = *component.definition;
        const mm_mat4d transform = document.get_transform(component);
        const std::span<const c_vehicle_component_surface> surfaces = component.get_surfaces();
        spot found = {&component, hit.voxel,
                      document.get_body_transform(component.body_id) * vec3d_init_from_vec3(hit.point * voxel_size)};

        uint32_t index = 0;
        if (component.find_surface_index_at(component.to_definition_voxel(hit.voxel),
                                            vector_to_voxel_direction(hit.adjacent - hit.voxel), index) &&
            (covers_whole_side(surfaces[index]) || (takes_hidden_faces && surfaces[index].shape == 0)))
            found.surface = index;
        for (uint32_t i = 0; i < surfaces.size() && !found.surface; ++i)
        {
            if (surfaces[i].shape == 0 || covers_whole_side(surfaces[i]))
                continue;
            c_mesh_build_data mesh;
            surfaces[i].build_mesh(mesh, /*outlined*/ false, /*double_sided*/ false);
            if (float distance = 0; mesh.raycast(pick.ray, transform, distance))
            {
                found.surface = i;
                found.point = along_ray(distance);
            }
        }
        if (found.surface && !pick.camera.is_behind_near_plane(found.point))
            return found;

        found.surface.reset();
        mm_mat4d moving_part;
        mat4d_get_translation(moving_part) = editing::to_meters(definition.dynamic_body_position);
        const mm_mat4d mirror = mat4d_init_from_mat4(definition.mirror_matrix());
        float nearest = c_editor_pick::max_distance;
        for (const auto& [mesh, pose] : {std::pair{definition.mesh_data, transform * mirror},
                                         std::pair{definition.mesh_0, transform * moving_part * mirror}})
        {
            float distance = 0;
            mm_color8 key;
            if (mesh->raycast(pick.ray, pose, definition.mirror_flips_winding(), distance, key) && distance < nearest &&
                !pick.camera.is_behind_near_plane(along_ray(distance)))
            {
                nearest = distance;
                found.point = along_ray(distance);
                found.zone_key = key;
            }
        }
        if (nearest < c_editor_pick::max_distance || component.as_microprocessor())
            return found;
    }
    return {};
}

std::optional<c_editor_paint::spot> c_editor_paint::mirror_spot(const spot& original) const
{
    if (!document.symmetry)
        return {};
    const uint32_t axis = document.symmetry.get_axis();
    spot twin = original;
    twin.voxel = document.symmetry.mirror(original.voxel).value_or(original.voxel);
    twin.component = document.vehicle->find_component_at_voxel(twin.voxel);
    twin.point[axis] = 2 * (document.vehicle->transform * editing::to_meters(document.symmetry.get_voxel()))[axis] -
                       original.point[axis];
    if (!twin.component)
        return {};
    if (!original.surface)
        return twin;
    mm_vec3i normal =
        original.component->rotation * original.component->get_surfaces()[*original.surface].get_normal_int();
    normal[axis] = -normal[axis];
    const std::span<const c_vehicle_component_surface> surfaces = twin.component->get_surfaces();
    for (uint32_t i = 0; i < surfaces.size(); ++i)
        if (twin.component->to_body_voxel(surfaces[i].position) == twin.voxel &&
            twin.component->rotation * surfaces[i].get_normal_int() == normal)
        {
            twin.surface = i;
            return twin;
        }
    return {};
}

// Returns null where nothing can be painted.
mm_color8* c_editor_paint::find_color(const spot& target, bool is_additive) const
{
    c_editor_component& component = *target.component;
    const mm_vec3 local =
        vec3_init_from_vec3d(mat4d_inverse_transform_point(document.get_transform(component), target.point));
    if (is_canvas(component, target.surface))
    {
        c_scene_vehicle_component_sign& sign = *component.as_sign();
        const mm_vec3 point = local * vec3i_to_vec3(component.definition->get_mirror_signs());
        const auto pixel = [](float meters) { return truncate_to_u32(clamped((meters + 0.125f) * 36, 0.0f, 8.0f)); };
        const uint32_t index = pixel(point.x) + sign.side * pixel(point.z);
        if (is_additive)
            return sign.can_paint_additive() ? &sign.pixel_colors_additive[index] : nullptr;
        return &sign.pixel_colors[index];
    }
    if (is_additive)
    {
        c_scene_vehicle_component_composite* const panel = component.as_composite();
        if (panel && component.definition->settings->composite_type == 2)
            if (mm_color8* const color = panel->find_instrument_color(local, panel->get_face(local)))
                return color;
        return &component.color_additive;
    }
    if (target.surface && component.get_surfaces()[*target.surface].shape != 3) // a round port has the first color
        return &component.surface_colors[*target.surface];
    return is_paint_key(target.zone_key, 155)  ? &component.color_base_2
           : is_paint_key(target.zone_key, 55) ? &component.color_base_3
                                               : &component.color_base;
}

std::optional<c_editor_paint::sample> c_editor_paint::pick_color(const c_editor_pick& pick, bool is_additive,
                                                                 bool takes_hidden_faces) const
{
    const std::optional<spot> target = find_spot(pick, takes_hidden_faces);
    const mm_color8* const color = target ? find_color(*target, is_additive) : nullptr;
    if (!color || *color == mm_color8{}) // an unlit pixel of a sign
        return {};
    return sample{target->component, *color};
}

void c_editor_paint::set(c_editor_component& component, mm_color8& field)
{
    if (field == color)
        return;
    if (touched.insert(editing::get_cell(component)).second)
        pending_before.emplace_back(component);
    field = color;
    document.mark_changed(component);
}

void c_editor_paint::paint_spot(const spot& target)
{
    c_editor_component& component = *target.component;
    mm_color8* const field = find_color(target, get_mode() == e_paint_mode::additive);
    const bool is_face = field && target.surface && field == &component.surface_colors[*target.surface];
    if (!field || (get_mode() == e_paint_mode::fill && !is_face))
        useless_mode = get_mode();
    const mm_color8* const light = shines_in_own_color(component) ? find_color(target, /*is_additive*/ true) : nullptr;
    is_light_kept = get_mode() != e_paint_mode::additive && light && *light != color;
    if (!field || *field == color)
        return;
    const bool is_sign = is_canvas(component, target.surface);
    const mm_color8 old_color = *field;
    if (get_mode() == e_paint_mode::brush || get_mode() == e_paint_mode::additive)
        set(component, *field);
    else if (get_mode() == e_paint_mode::fill && is_face)
        fill_from_surface(component, *target.surface);
    else if (get_mode() == e_paint_mode::replace && !is_sign)
        replace_color(is_face ? old_color : component.color_base);
    else if (get_mode() == e_paint_mode::replace)
        for (mm_color8& pixel : component.as_sign()->pixel_colors)
            if (pixel == old_color)
                set(component, pixel);
}

void c_editor_paint::apply(const c_editor_pick& pick)
{
    useless_mode.reset();
    is_light_kept = false;
    if (const std::optional<spot> target = find_spot(pick, /*takes_hidden_faces*/ false))
    {
        paint_spot(*target);
        if (const std::optional<spot> twin = mirror_spot(*target);
            twin && (get_mode() != e_paint_mode::replace || twin->component->as_sign()))
            paint_spot(*twin);
    }
    if (!pick.hits.empty() && (get_mode() == e_paint_mode::replace || get_mode() == e_paint_mode::fill))
        painting = false;
}

void c_editor_paint::replace_color(mm_color8 old_color)
{
    for (c_editor_component* const component : editing::list_components(*document.vehicle))
    {
        for (mm_color8* const field :
             {&component->color_base, &component->color_base_2, &component->color_base_3, &component->color_additive})
            if (*field == old_color)
                set(*component, *field);
        for (mm_color8& field : component->surface_colors)
            if (field == old_color)
                set(*component, field);
    }
}

void c_editor_paint::fill_from_surface(c_editor_component& start, uint32_t surface_index)
{
    const c_vehicle_component_surface& first = start.get_surfaces()[surface_index];
    const mm_color8 old_color = start.surface_colors[surface_index];
    const mm_vec3i normal = start.rotation * first.get_normal_int();
    std::vector<mm_vec3i> stack = {start.to_body_voxel(first.position)};
    while (!stack.empty() && old_color != color)
    {
        const mm_vec3i voxel = stack.back();
        stack.pop_back();
        c_editor_component* const component = start.body->find_component_at_voxel(voxel);
        for (uint32_t i = 0; component && i < component->get_surface_count(); ++i)
        {
            const c_vehicle_component_surface& surface = component->get_surfaces()[i];
            if (component->surface_colors[i] != old_color || component->to_body_voxel(surface.position) != voxel ||
                component->rotation * surface.get_normal_int() != normal)
                continue;
            set(*component, component->surface_colors[i]);
            mm_vec3i offsets[4];
            for (uint32_t n = surface.get_fill_neighbour_offsets(offsets); n-- > 0;)
                stack.push_back(voxel + component->rotation * offsets[n]);
        }
    }
}

void c_editor_paint::end_stroke()
{
    painting = false;
    touched.clear();
    if (!pending_before.empty())
        document.record_states(std::exchange(pending_before, {}));
}
