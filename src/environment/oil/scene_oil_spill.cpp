#include "environment/oil/scene_oil_spill.h"

#include "foundation/io/archive.h"
#include "foundation/math/geometry.h"
#include "foundation/math/values.h"
#include "render/base/immediate_drawing.h"
#include "render/base/resources/owned_resource.h"
#include "render/base/resources/resource_texture.h"

static constexpr uint32_t side = c_scene_oil_spill::side;
static constexpr uint32_t chunk_side = 8;
static constexpr uint32_t chunks_in_row = side / chunk_side;
static constexpr uint32_t chunk_count = chunks_in_row * chunks_in_row;
static constexpr double cell_size = 1000;  // meters
static constexpr double highest_y = 10000; // Spills above this height are ignored.
static constexpr float still_amount = 200; // Amounts up to this do not spread.
static constexpr uint32_t changed_cell_size = sizeof(uint16_t) + sizeof(float);
static constexpr float max_amount = 1e30f; // Per cell; keeps sums finite.

// The fractions that a cell keeps and passes to its neighbors in one sweep: rows dz -1 to 1, columns dx -1 to 1. They
// sum to 1.
static constexpr float spread[3][3] = {
    {0.0003125f, 0.000625f, 0.0003125f}, {0.000625f, 0.97625f, 0.020625f}, {0.0003125f, 0.000625f, 0.0003125f}};

// Clamps an amount; NaN becomes 0.
static float limit_amount(float amount)
{
    return clamped(amount, 0.0f, max_amount);
}

struct c_scene_oil_spill_buffer
{
    float cells[c_scene_oil_spill::cell_count] = {};
};

// The four cells around a point, lower indices first, with their bilinear weights.
struct c_scene_oil_spill::corners
{
    uint32_t i[2], j[2];
    float share_i[2], share_j[2];
    bool is_on_sea;

    explicit corners(const mm_vec3d& position)
    {
        is_on_sea = std::isfinite(position.x) && std::isfinite(position.z) && position.y <= highest_y;
        place(is_on_sea ? position.x : 0, i, share_i);
        place(is_on_sea ? position.z : 0, j, share_j);
    }

private:
    static void place(double coordinate, uint32_t (&index)[2], float (&share)[2])
    {
        const double from_edge = coordinate / cell_size + side / 2;
        const double wrapped = from_edge - std::floor(from_edge / side) * side; // Wrap before converting to an integer.
        const double first = std::floor(wrapped);
        share[1] = static_cast<float>(wrapped - first);
        share[0] = 1 - share[1];
        index[0] = static_cast<uint32_t>(first) % side;
        index[1] = (index[0] + 1) % side;
    }
};

struct c_scene_oil_spill::pictures
{
    c_resource_manager_deferred& resources;
    c_owned_texture textures[3] = {};
    bool full_upload_pending = true;
};

c_scene_oil_spill::c_scene_oil_spill()
    : buffers(std::make_unique<c_scene_oil_spill_buffer[]>(2)), unreported(std::make_unique<c_scene_oil_spill_buffer>())
{
}

c_scene_oil_spill::~c_scene_oil_spill() = default;

void c_scene_oil_spill::start_session()
{
    buffers = std::make_unique<c_scene_oil_spill_buffer[]>(2);
    *unreported = {};
    chunk_index = 0;
    progress = 0;
    data_src = texture_src = 0;
    data_dst = texture_dst = 1;
    texture_upload = 2;
    changes.clear();
}

float& c_scene_oil_spill::current_cell(uint32_t i, uint32_t j) const
{
    const uint32_t chunk = i / chunk_side + j / chunk_side * chunks_in_row;
    return buffers[chunk < chunk_index ? data_dst : data_src].cells[j * side + i];
}

float c_scene_oil_spill::get_oil_amount(const mm_vec3d& position) const
{
    const corners at(position);
    if (!at.is_on_sea)
        return 0;
    const std::lock_guard hold(mutex);
    return current_cell(at.i[0], at.j[0]) + current_cell(at.i[1], at.j[0]) + current_cell(at.i[0], at.j[1]) +
           current_cell(at.i[1], at.j[1]);
}

float c_scene_oil_spill::get_inflow_share(const mm_vec3d& position) const
{
    constexpr float thick_amount = 20; // from here on, as much oil as water
    const float oil_per_water = clamped(get_oil_amount(position) / thick_amount, 0.0f, 1.0f);
    return oil_per_water / (1 + oil_per_water);
}

float c_scene_oil_spill::add_oil(float amount, int32_t source, const mm_vec3d& position)
{
    return change_cells(position, amount, source, false);
}

void c_scene_oil_spill::set_oil(const mm_vec3d& position, float amount)
{
    change_cells(position, amount, -1, true);
}

float c_scene_oil_spill::change_cells(const mm_vec3d& position, float amount, int32_t source, bool replace)
{
    const corners at(position);
    if (!at.is_on_sea || !std::isfinite(amount))
        return 0;
    float change = 0;
    const std::lock_guard hold(mutex);
    for (uint32_t row = 0; row < 2; ++row)
    {
        for (uint32_t column = 0; column < 2; ++column)
        {
            const uint32_t i = at.i[column], j = at.j[row];
            const float delta = at.share_i[column] * amount * at.share_j[row];
            float& cell = current_cell(i, j);
            const float before = cell;
            cell = limit_amount(replace ? delta : cell + delta);
            change += cell - before;
            if (!replace)
                unreported->cells[j * side + i] += cell - before;
            if (delta > 0)
                changes.push_back({static_cast<int32_t>(i) - 128, static_cast<int32_t>(j) - 128, delta, cell, source});
        }
    }
    return change;
}

mm_buffer c_scene_oil_spill::take_changed_cells()
{
    constexpr float visible_amount = 4; // one shade of the picture
    const std::lock_guard hold(mutex);
    mm_buffer bytes;
    mm_byte_stream stream(bytes, true);
    stream.grows = true;
    for (uint32_t index = 0; index < cell_count; ++index)
    {
        if (std::abs(unreported->cells[index]) < visible_amount)
            continue;
        unreported->cells[index] = 0;
        auto place = static_cast<uint16_t>(index);
        stream.serialize(place, current_cell(index % side, index / side));
    }
    bytes.resize(stream.bytes_used());
    return bytes;
}

bool c_scene_oil_spill::are_changed_cells(const mm_buffer& bytes)
{
    return bytes.size % changed_cell_size == 0; // no other form has such a size
}

void c_scene_oil_spill::apply_cells(mm_byte_stream& stream)
{
    const std::lock_guard hold(mutex);
    while (stream.bytes_left >= changed_cell_size)
    {
        uint16_t index = 0;
        float amount = 0;
        stream.serialize(index, amount);
        current_cell(index % side, index / side) = limit_amount(amount);
    }
}

mm_ring_queue<c_scene_oil_spill_change> c_scene_oil_spill::update()
{
    const std::lock_guard hold(mutex);
    if (drawn && drawn->full_upload_pending)
        upload_textures();
    if (chunk_index >= chunk_count)
    {
        chunk_index = 0;
        std::swap(data_src, data_dst);
        buffers[data_dst] = {};
        const int32_t oldest = texture_src;
        texture_src = texture_dst;
        texture_dst = texture_upload;
        texture_upload = oldest;
    }
    progress = static_cast<float>(chunk_index) / chunk_count;
    advance_chunk();
    if (drawn)
        upload_chunk();
    ++chunk_index;
    return std::exchange(changes, {});
}

void c_scene_oil_spill::advance_chunk()
{
    const uint32_t first_i = chunk_index % chunks_in_row * chunk_side;
    const uint32_t first_j = chunk_index / chunks_in_row * chunk_side;
    const float* source = buffers[data_src].cells;
    float* target = buffers[data_dst].cells;
    const auto add = [&](uint32_t i, uint32_t j, float amount)
    {
        float& cell = target[j % side * side + i % side];
        cell = limit_amount(cell + amount);
    };
    for (uint32_t j = first_j; j < first_j + chunk_side; ++j)
    {
        for (uint32_t i = first_i; i < first_i + chunk_side; ++i)
        {
            const float amount = source[j * side + i];
            if (amount <= still_amount)
            {
                add(i, j, amount);
                continue;
            }
            for (uint32_t dz = 0; dz < 3; ++dz)
            {
                for (uint32_t dx = 0; dx < 3; ++dx)
                    add(i + dx + side - 1, j + dz + side - 1, spread[dz][dx] * amount);
            }
        }
    }
    for (uint32_t j = first_j; j < first_j + chunk_side; ++j)
    {
        for (uint32_t i = first_i; i < first_i + chunk_side; ++i)
        {
            const float before = source[j * side + i], after = target[j * side + i];
            if (after != before)
                changes.push_back(
                    {static_cast<int32_t>(i) - 128, static_cast<int32_t>(j) - 128, after - before, after, -1});
        }
    }
}

// ---- Textures ----

void c_scene_oil_spill::create_textures(c_resource_manager_deferred& resources)
{
    drawn.reset(new pictures{resources});
    mm_buffer clean;
    clean.resize(cell_count);
    for (c_owned_texture& texture : drawn->textures)
        resources.create_texture_from_data(side, side, clean, texture.bind(resources), e_texture_filter::linear);
}

const c_resource_handle<c_resource_object_texture>& c_scene_oil_spill::get_handle_before() const
{
    return drawn->textures[texture_src].get();
}

const c_resource_handle<c_resource_object_texture>& c_scene_oil_spill::get_handle_after() const
{
    return drawn->textures[texture_dst].get();
}

static uint8_t get_pixel(float amount)
{
    return static_cast<uint8_t>(clamped(amount * 0.001f, 0.0f, 1.0f) * 255);
}

void c_scene_oil_spill::upload_textures()
{
    const auto send = [this](int32_t texture, int32_t data)
    {
        mm_buffer pixels;
        pixels.resize(cell_count);
        std::transform(std::begin(buffers[data].cells), std::end(buffers[data].cells), pixels.begin(), get_pixel);
        drawn->resources.update_texture(drawn->textures[texture].get(), side, side, std::move(pixels));
    };
    send(texture_src, data_src);
    send(texture_dst, data_src);
    send(texture_upload, data_dst);
    drawn->full_upload_pending = false;
}

void c_scene_oil_spill::upload_chunk()
{
    const uint32_t first_i = chunk_index % chunks_in_row * chunk_side;
    const uint32_t first_j = chunk_index / chunks_in_row * chunk_side;
    mm_buffer pixels;
    pixels.resize(chunk_side * chunk_side);
    for (uint32_t row = 0; row < chunk_side; ++row)
    {
        const float* const cells = buffers[data_dst].cells + (first_j + row) * side + first_i;
        std::transform(cells, cells + chunk_side, pixels.begin() + row * chunk_side, get_pixel);
    }
    drawn->resources.update_texture_region(drawn->textures[texture_upload].get(), first_i, first_j, chunk_side,
                                           chunk_side, std::move(pixels));
}

void c_scene_oil_spill::draw_debug(const mm_camera& camera, mm_immediate_drawing& drawing) const
{
    const auto draw_cell = [&](uint32_t index, int32_t data, mm_color8 color)
    {
        const float amount = buffers[data].cells[index];
        if (amount == 0)
            return;
        mm_mat4d matrix;
        mat4d_get_translation(matrix) = {(index % side - side / 2.0) * cell_size, 0,
                                         (index / side - side / 2.0) * cell_size};
        const double height = std::max(amount / 50, 1.0f);
        drawing.draw_box_solid(camera, matrix, color, {{-50, -height, -50}, {50, height, 50}});
    };
    for (uint32_t index = 0; index < cell_count; ++index)
    {
        draw_cell(index, data_src, {255, 255, 255, 255});
        draw_cell(index, data_dst, {0, 0, 0, 255});
    }
}

// ---- State ----

void c_scene_oil_spill::serialize_settings(mm_archive& archive)
{
    if (drawn && !archive.is_writing())
        drawn->full_upload_pending = true;
    archive.serialize("oil_chunk_index", chunk_index);
    archive.serialize("oil_data_src", data_src, 0);
    archive.serialize("oil_data_dst", data_dst, 1);
    archive.serialize("oil_texture_src", texture_src, 0);
    archive.serialize("oil_texture_dst", texture_dst, 1);
    archive.serialize("oil_texture_upl", texture_upload, 2);

    // These values are used as indices, so validate them.
    const auto is_below = [](int32_t value, int32_t count) { return value >= 0 && value < count; };
    const bool data_fits = is_below(data_src, 2) && data_dst == 1 - data_src;
    const bool textures_fit = is_below(texture_src, 3) && is_below(texture_dst, 3) && is_below(texture_upload, 3) &&
                              texture_src != texture_dst && texture_src + texture_dst + texture_upload == 3 &&
                              texture_upload != texture_src && texture_upload != texture_dst;
    if (data_fits && textures_fit && chunk_index <= chunk_count)
        return;
    chunk_index = 0;
    data_src = texture_src = 0;
    data_dst = texture_dst = 1;
    texture_upload = 2;
}

void c_scene_oil_spill::serialize_data(mm_byte_stream& stream)
{
    if (drawn && !stream.writing)
        drawn->full_upload_pending = true;
    for (uint32_t i = 0; i < 2; ++i)
    {
        if (stream.bytes_left < sizeof(c_scene_oil_spill_buffer) && !stream.grows) // Ignore a truncated buffer.
        {
            stream.failed = true;
            return;
        }
        for (float& cell : buffers[i].cells)
        {
            stream.serialize_value(cell);
            if (!stream.writing)
                cell = limit_amount(cell);
        }
    }
}
