// The vehicle component that carries a microcontroller. Its footprint and its nodes come from its own copy of a design.
#pragma once

#include "logic/microprocessor/microprocessor_definition.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/part_time_cycle.h"

#include <optional>

class c_scene_vehicle_component_microprocessor final : public c_scene_vehicle_component_extended_base
{
public:
    static constexpr uint32_t edit_action_id = 98; // of the button in its property panel

    c_scene_vehicle_component_microprocessor();
    ~c_scene_vehicle_component_microprocessor() override;

    // Replaces the design with a copy. The component must not be in a body, since its voxels and slots change.
    void set_design(c_microprocessor_definition& source);

    uint32_t get_type() const override { return 37; }
    c_scene_vehicle_component_microprocessor* as_microprocessor() override { return this; }
    void set_definition(const c_vehicle_component_definition* new_definition) override;
    void bind_definition_nodes() override { damage_cycle.set_phase(voxel_position); }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void register_slots() override;

    std::span<const c_vehicle_component_voxel> get_voxels() const override;
    std::span<const c_vehicle_component_surface> get_surfaces() const override;
    std::span<const c_vehicle_component_surface> get_buoyancy_surfaces() const override;
    std::span<const c_logic_node_definition> get_logic_nodes() const override { return design.built_nodes; }
    const c_logic_node_definition* find_logic_node(uint32_t skip, e_logic_node_mode mode,
                                                   e_logic_node_type type) const override;
    mm_vec3i get_voxel_min() const override;
    mm_vec3i get_voxel_max() const override;
    float get_mass() const override { return static_cast<float>(design.width * design.length); }

    void bind_sfx_definitions(uint32_t vehicle_id) override; // compiles and starts the program
    void release_sfx_definitions() override { design.group.detach_all(); }
    void register_update_lists(c_component_update_lists& lists) override { lists.logic.push_back(this); }
    void reset() override { design.group.reset_all(); }
    void update(const c_component_tick& context) override;

    mm_string get_name() const override { return design.name; }
    bool is_usable() const override { return has_tooltip_lines; }
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    uint32_t get_static_mesh_vertex_count(bool variant) const override;
    void add_to_static_mesh(c_vehicle_mesh_part& mesh, const mm_mat4& transform, bool variant) const override;
    void build_static_geometry(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                               bool use_outlined, const c_component_colors& colors) const override;

    c_microprocessor_definition design;
    bool has_property_rows = false;
    bool has_tooltip_lines = false;
    c_part_time_cycle damage_cycle;

protected:
    std::vector<mm_string> list_build_faults() const override; // the warnings of the program's components

private:
    void rebuild();
    mm_vec3i get_far_corner() const;

    // One for each valid node that carries values: by type, inputs before outputs, and then in node order.
    std::vector<std::unique_ptr<c_vehicle_logic_slot>> slots;
    // Listed when first needed after a change of the design, since the editor reads them in every frame.
    mutable std::optional<std::vector<mm_string>> build_faults;
};
