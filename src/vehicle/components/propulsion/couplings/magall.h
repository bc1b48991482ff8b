// An electromagnet that holds the first suitable object that touches its face.
#pragma once

#include "audio/audio_loop_emitter.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/components/propulsion/couplings/handle.h"

struct mm_physics_constraint_ball_socket;
struct mm_physics_ghost_object;

class c_scene_vehicle_component_magall final : public c_scene_vehicle_component_handle
{
public:
    ~c_scene_vehicle_component_magall() override;
    uint32_t get_type() const override { return 27; }
    c_scene_vehicle_component_magall* as_magall() override { return this; }
    void bind_definition_nodes() override;
    void register_slots() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void reset() override { is_attracting = false; }
    void bind_sfx_definitions(uint32_t vehicle_id) override;
    void release_sfx_definitions() override;
    void register_update_lists(c_component_update_lists& lists) override;
    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                        const mm_vec3& center_of_mass) override;
    void destroy_physics(mm_physics_scene& physics) override;
    uint32_t get_physics_object_count() const override { return 1; }
    void update(const c_component_tick& context) override;

    void release(mm_physics_scene& physics);
    // Applies the grip state that the server has sent.
    void apply_server_state(bool attached, uint32_t force);

    bool is_usable() const override { return true; }
    std::vector<required_link> list_required_links() const override;
    bool has_dynamic_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    c_vehicle_logic_slot_input_bool on_off_input;
    c_vehicle_logic_slot_output_bool attached_output;
    c_vehicle_logic_slot_output_f32 force_output;
    c_vehicle_electric_slot electric_slot;

    bool is_attracting = false;
    bool is_attached = false;                           // as last sent to the clients, or received from the server
    uint32_t cooldown = 0;                              // ticks until the next grip after an overload
    mm_physics_constraint_ball_socket* joint = nullptr; // server only
    mm_physics_scene_object* held_object = nullptr;

    c_audio_loop_emitter sound;

private:
    static void on_attached_object_removed(void* magnet, mm_physics_scene& physics, mm_physics_scene_object* object);
    void place_sensor(mm_physics_scene& physics) const;
    void send_state(const c_component_tick& context);
    void seek_grip(const c_component_tick& context);
    // `point` is where the magnet grips the load.
    mm_physics_scene_object* find_load(const c_component_tick& context, mm_vec3d& point) const;

    mm_physics_ghost_object* sensor = nullptr;
    uint32_t recovery_ticks = 0; // left to grip the load again that hung from it when it was saved
};
