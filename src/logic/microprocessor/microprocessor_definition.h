// A microcontroller as players design it: its size, the nodes at which it joins a vehicle, its symbol and its program.
// Vehicles have a copy of their own for each.
#pragma once

#include "logic/microprocessor/microprocessor_component_group.h"

class c_vehicle_logic_slot;
struct c_mesh_build_data;
struct c_vehicle_component_surface;
struct c_vehicle_component_voxel;

struct c_microprocessor_definition_node
{
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);

    c_logic_node_definition node;
    uint32_t id = 0;
    c_microprocessor_component_base* bridge = nullptr; // since the last resolve_node_components; may be none
    uint32_t component_id = 0;                         // of that bridge
    uint32_t built_slot_index = 0;                     // only kept here
};

// Input `input_index` of component `receiver_id` follows output `output_index` of component `source_id`.
struct c_microprocessor_link
{
    uint32_t receiver_id = 0;
    uint32_t input_index = 0;
    uint32_t source_id = 0;
    uint32_t output_index = 0;
};

class c_microprocessor_definition
{
public:
    static constexpr uint32_t max_size = 64; // voxels, along x and z
    static constexpr uint32_t symbol_size = 16;

    c_microprocessor_definition();
    ~c_microprocessor_definition();

    void reset();
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);
    void copy_from(c_microprocessor_definition& source);

    // ---- After reading and after every change ----

    // Joins the nodes with their bridges, which are made where they lack, and links the program.
    void resolve_node_components();
    // The lists below that follow from size, nodes and mirroring. A larger size becomes the largest one.
    void build();
    // What lies on one place or outside the size has no part in the vehicle.
    std::vector<c_microprocessor_definition_node*> find_valid_nodes();
    // Bits 0 to 2: x, y, z.
    void set_mirror(uint8_t mask);

    // ---- Editing ----

    c_microprocessor_definition_node& add_input_node();
    // A new bridge for the node's mode and type in place of its old one. Returns its id, or 0 for a node that has none.
    uint32_t create_node_bridge(c_microprocessor_definition_node& node);
    // And the links to it, which are appended to the list.
    void remove_component(uint32_t component_id, std::vector<c_microprocessor_link>* removed_links = nullptr);
    c_microprocessor_component_base* find_component(uint32_t component_id);

    // ---- On a vehicle ----

    // Each valid node takes the next slot of its direction and type.
    void bind_slots(const mm_ring_queue<c_vehicle_logic_slot*>& slots);
    // From the input slots through the program to the output slots.
    void tick(const c_component_tick& context);

    mm_string path;          // the file that it came from, if any
    uint32_t edit_state = 0; // the editor's
    bool loaded = false;     // from a file
    mm_string name;
    mm_string description;
    uint32_t width = 0;  // voxels along x
    uint32_t length = 0; // along z
    std::vector<std::unique_ptr<c_microprocessor_definition_node>> nodes;
    uint32_t symbol[symbol_size] = {}; // rows; bit n is column n
    uint32_t id_counter = 0;           // the last id of a component
    uint32_t id_counter_node = 0;      // the last id of a node
    c_microprocessor_component_group group;
    uint8_t transform_index = 0; // mirrored along x, y, z: bits 0 to 2

    // Since the last build.
    std::vector<c_logic_node_definition> built_nodes; // the valid ones
    std::vector<c_vehicle_component_surface> surfaces;
    std::vector<c_vehicle_component_surface> bottom_surfaces;
    std::vector<c_vehicle_component_voxel> cells;

private:
    void build_surfaces();
    void mirror(uint32_t axis);
    void raise_id_counters();
};

// The symbol with a frame around it, one unit wide, in the plane z = 0.
void build_symbol_grid(const c_microprocessor_definition& definition, c_mesh_build_data& out);
