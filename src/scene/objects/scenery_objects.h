// The visible and solid parts of a tile: meshes, static collision bodies and loose boxes.
//
// Destructors leave physics bodies alone, because the physics world may already be gone. Call destroy_physics first.
#pragma once

#include "physics/physics_user_record.h"
#include "scene/objects/scene_object.h"

#include <memory>
#include <optional>

class c_owned_mesh;
struct mm_physics_mesh_data;
struct mm_physics_scene_object;
struct mm_physics_scene_object_box;
struct mm_physics_scene_object_convex_mesh;

class c_scene_object_static_mesh final : public c_scene_object
{
public:
    c_scene_object_static_mesh();
    ~c_scene_object_static_mesh() override;

    c_scene_object_static_mesh* as_static_mesh() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void link_parent(const c_scene_object_link_context& context) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;

    mm_string file_name;
    std::unique_ptr<c_owned_mesh> mesh; // null where nothing is drawn
    bool is_volcanic_additive = false;
    float additive_factor = 1;
};

// What the two kinds of static collision body share.
class c_scene_object_static_body : public c_scene_object
{
public:
    enum e_material : uint32_t
    {
        material_default = 0,
        material_lava = 1
    };

    void set_position(mm_physics_scene& physics, const mm_vec3d& position) override;
    void set_rotation(mm_physics_scene& physics, const mm_mat3& rotation) override;
    void serialize(mm_archive& archive) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;
    bool is_lava() const { return physics_material_type == material_lava; }

    mm_string file_name;
    uint32_t physics_material_type = material_default;
    // Identifies a lava body in contacts. Its link is the tile's volcano, if there is one.
    c_physics_user_record contact_tag{.kind = e_physics_user::lava};

protected:
    virtual void post_transform(mm_physics_scene& physics) = 0;
    void set_up_body(mm_physics_scene& physics, mm_physics_scene_object& body, int32_t collision_flags);
    void add_material_row(c_properties_panel& panel);
};

// A static body made of convex hulls.
class c_scene_object_physics_static final : public c_scene_object_static_body
{
public:
    c_scene_object_physics_static();
    ~c_scene_object_physics_static() override;

    c_scene_object_physics_static* as_physics_static() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    // Reads the file and builds the shape, on any thread. Without the file the object gets no body.
    void load_physics(mm_file_system& files);
    void create_physics(mm_physics_scene& physics);
    void destroy_physics(mm_physics_scene& physics);

    mm_physics_scene_object_convex_mesh* physics_object = nullptr; // from create_physics on
    bool is_kinematic = false;

private:
    void post_transform(mm_physics_scene& physics) override;

    std::unique_ptr<mm_physics_scene_object_convex_mesh> loaded_object;
};

// A static body made of triangle meshes, such as terrain.
class c_scene_object_physics_mesh_static final : public c_scene_object_static_body
{
public:
    c_scene_object_physics_mesh_static();
    ~c_scene_object_physics_mesh_static() override;

    c_scene_object_physics_mesh_static* as_physics_mesh_static() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    // Reads the file and builds the shapes, on any thread. Without the file the object gets no body.
    void load_physics(mm_file_system& files);
    void create_physics(mm_physics_scene& physics);
    void destroy_physics(mm_physics_scene& physics);

    mm_physics_mesh_data* physics_mesh = nullptr; // from create_physics on
    bool is_volcanic = false;

private:
    void post_transform(mm_physics_scene& physics) override;

    std::unique_ptr<mm_physics_mesh_data> loaded_mesh;
};

// A loose box. Meshes that name it as their parent follow it.
class c_scene_object_physics_dynamic final : public c_scene_object
{
public:
    c_scene_object_physics_dynamic* as_physics_dynamic() override { return this; }
    void set_position(mm_physics_scene& physics, const mm_vec3d& position) override;
    void set_rotation(mm_physics_scene& physics, const mm_mat3& rotation) override;
    void set_size(const mm_vec3& new_size) override { size = new_size; } // the body follows in the next tick
    void get_size(mm_vec3& result) const override { result = size; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;
    void update_root_transform(mm_physics_scene& physics) override;

    void create_physics(mm_physics_scene& physics);
    void destroy_physics(mm_physics_scene& physics);

    mm_physics_scene_object_box* physics_object = nullptr;
    mm_vec3 size;              // meters, edge to edge
    float mass = 0;            // kilograms
    bool is_rest_sent = false; // on a server: the clients know where it sleeps

private:
    mm_vec3 get_half_extents() const;
    void return_to_rest(mm_physics_scene& physics);

    std::optional<mm_mat4d> rest_place; // on a client: where it sleeps on the server
    uint32_t disturbed_ticks = 0;       // since something woke the sleeping copy
};
