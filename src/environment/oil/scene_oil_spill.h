// Oil that floats on the sea: a grid of 256 x 256 squares of 1 km that repeats beyond the world. It spreads and drifts
// towards +x, a few squares a tick.
//
// Any thread may read and change it: what does so takes its lock, except where it says logic thread.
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
struct c_scene_oil_spill_buffer;

// An increase, to be told to the addons.
struct c_scene_oil_spill_change
{
    int32_t x = 0; // of the square; 0 begins at the middle of the world
    int32_t z = 0;
    float delta = 0;
    float amount = 0;    // afterwards
    int32_t source = -1; // the vehicle that spilled it, if one did
};

class c_scene_oil_spill
{
public:
    static constexpr uint32_t side = 256;
    static constexpr uint32_t cell_count = side * side;

    c_scene_oil_spill();
    ~c_scene_oil_spill();

    void start_session(); // logic thread: an empty sea

    // Around a point: of the four nearest squares.
    float get_oil_amount(const mm_vec3d& position) const;
    void add_oil(float amount, int32_t source, const mm_vec3d& position); // less than 0 takes it away
    void set_oil(const mm_vec3d& position, float amount);

    // Once a tick. Returns what has changed since the last one: scripts may use the grid while they are told.
    [[nodiscard]] mm_ring_queue<c_scene_oil_spill_change> update();

    // Logic thread, while no vehicle's task runs. Together they are the whole state.
    void serialize_settings(mm_archive& archive);
    void serialize_data(mm_byte_stream& stream);

    // How far the sweep is from one state of the grid to the next, 0 to 1: for drawing.
    float get_progress() const { return progress; }
    // The pictures of these two states, one byte a square: only after create_textures, which a machine that draws calls
    // once the session has started.
    void create_textures(c_resource_manager_deferred& resources);
    const c_resource_object_texture& get_texture_before() const;
    const c_resource_object_texture& get_texture_after() const;
    // Logic thread, while no vehicle's task runs: a white box for each square with oil, and a black one for what the
    // sweep has made of it. 50 units are a metre up and one down.
    void draw_debug(const mm_camera& camera, mm_immediate_drawing& drawing) const;

private:
    struct pictures;
    struct corners;

    float& current_cell(uint32_t i, uint32_t j) const;
    void change_cells(const mm_vec3d& position, float amount, int32_t source, bool replace);
    void advance_chunk();
    void upload_textures();
    void upload_chunk();

    // A sweep makes the next state in 1024 steps of 8 x 8 squares; what is behind it is read there already.
    uint32_t chunk_index = 0;
    float progress = 0;
    std::unique_ptr<c_scene_oil_spill_buffer[]> buffers;
    int32_t data_src = 0;
    int32_t data_dst = 1;
    int32_t texture_src = 0; // the textures' parts in drawing
    int32_t texture_dst = 1;
    int32_t texture_upload = 2;
    std::unique_ptr<pictures> drawn; // null on a dedicated server

    mutable std::mutex mutex;
    mm_ring_queue<c_scene_oil_spill_change> changes;
};
