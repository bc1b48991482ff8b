// Oil floating on the sea: a wrapping grid of 256 x 256 cells of 1 km. The oil spreads and drifts towards +x; a few
// cells are updated each tick.
//
// All functions are thread-safe unless they are marked as logic thread only.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

#include <memory>
#include <mutex>

class c_resource_manager_deferred;
class mm_archive;
class mm_byte_stream;
class mm_camera;
class mm_immediate_drawing;
struct c_resource_object_texture;
template <class object_type> struct c_resource_handle;
struct c_scene_oil_spill_buffer;

// A change of one cell, reported to the addons.
struct c_scene_oil_spill_change
{
    int32_t x = 0; // Cell coordinate; cell 0 starts at the world's center.
    int32_t z = 0;
    float delta = 0;
    float amount = 0;    // The cell's amount after the change.
    int32_t source = -1; // The id of the vehicle that spilled it, or -1.
};

class c_scene_oil_spill
{
public:
    static constexpr uint32_t side = 256;
    static constexpr uint32_t cell_count = side * side;

    c_scene_oil_spill();
    ~c_scene_oil_spill();

    void start_session(); // Clears the grid. Logic thread only.

    // Returns the sum of the four cells nearest to the position.
    float get_oil_amount(const mm_vec3d& position) const;
    // Returns how much the oil on the sea has grown. A negative amount removes oil, but no more than there is.
    float add_oil(float amount, int32_t source, const mm_vec3d& position);
    // Returns the part of what flows in at the position that is oil, 0 to 0.5.
    float get_inflow_share(const mm_vec3d& position) const;
    void set_oil(const mm_vec3d& position, float amount);

    // Returns the cells that add_oil has changed by a visible amount since they were last returned: 6 bytes for each,
    // its index and what it holds now. apply_cells sets them on another machine.
    [[nodiscard]] mm_buffer take_changed_cells();
    void apply_cells(mm_byte_stream& stream);
    static bool are_changed_cells(const mm_buffer& bytes); // and neither the whole grid nor one change by a script

    // Advances one tick and returns the changes since the last call. The lock is released on return, so script
    // callbacks may use the grid.
    [[nodiscard]] mm_ring_queue<c_scene_oil_spill_change> update();

    // Together these two serialize the whole state. Logic thread only, while no body task runs.
    void serialize_settings(mm_archive& archive);
    void serialize_data(mm_byte_stream& stream);

    // Returns the progress of the current sweep, 0 to 1, for blending the two textures.
    float get_progress() const { return progress; }
    // Creates textures of the grid before and after the sweep, one byte per cell. A rendering process calls this after
    // start_session; the getters require it.
    void create_textures(c_resource_manager_deferred& resources);
    const c_resource_handle<c_resource_object_texture>& get_handle_before() const;
    const c_resource_handle<c_resource_object_texture>& get_handle_after() const;
    // Draws a white box for each cell with oil and a black one for its value after the sweep; 50 units extend a box 1 m
    // up and down. Logic thread only, while no body task runs.
    void draw_debug(const mm_camera& camera, mm_immediate_drawing& drawing) const;

private:
    struct pictures;
    struct corners;

    float& current_cell(uint32_t i, uint32_t j) const;
    float change_cells(const mm_vec3d& position, float amount, int32_t source, bool replace);
    void advance_chunk();
    void upload_textures();
    void upload_chunk();

    // A sweep computes the next state in 1024 chunks of 8 x 8 cells. Cells already swept are read from the new state.
    uint32_t chunk_index = 0;
    float progress = 0;
    std::unique_ptr<c_scene_oil_spill_buffer[]> buffers;
    std::unique_ptr<c_scene_oil_spill_buffer> unreported; // what add_oil has changed
    int32_t data_src = 0;
    int32_t data_dst = 1;
    int32_t texture_src = 0; // Indices into the three textures.
    int32_t texture_dst = 1;
    int32_t texture_upload = 2;
    std::unique_ptr<pictures> drawn; // null on a dedicated server

    mutable std::mutex mutex;
    mm_ring_queue<c_scene_oil_spill_change> changes;
};
