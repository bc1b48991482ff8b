// The values that logic links carry beside on/off signals and numbers.
#pragma once

#include "foundation/math/vector.h"
#include "logic/links/logic_node_definition.h"

#include <vector>

// 32 on/off channels and 32 numbers. Scripts pack data into the numbers, so every bit of them travels; who steers by
// one reads it through get_number.
struct c_vehicle_logic_data_composite
{
    static constexpr uint32_t channel_count = 32;

    uint32_t mask = 0; // bit n is on/off channel n + 1
    float channels[channel_count] = {};

    // Channels from 0; beyond the last one all is off and 0, and nothing is written.
    bool get_bool(uint32_t channel) const { return channel < channel_count && mask >> channel & 1; }
    void set_bool(uint32_t channel, bool on);
    float get_number(uint32_t channel) const; // 0 in place of what isn't finite

    void serialize(mm_archive& archive);
    bool operator==(const c_vehicle_logic_data_composite&) const = default;
};

// A picture, and the scripts that draw onto it.
struct c_vehicle_logic_data_video
{
    static constexpr uint32_t max_draw_sources = 32;

    struct c_draw_source
    {
        uint32_t tag = 0;
        uint32_t script = 0; // its number in this process, never used again: it can outlive the script

        bool operator==(const c_draw_source&) const = default;
    };

    // What the renderer needs to find the picture; logic only hands it on.
    uint32_t picture_source[2] = {};
    uint64_t picture_source_object = 0;
    uint32_t picture_source_flags = 0;

    float signal = 0; // strength, 0 to 1
    c_draw_source draw_sources[max_draw_sources];
    uint32_t draw_source_count = 0;
    bool draw_sources_full = false; // from there on no script joins the list
    bool via_radio = false;

    // Marks the picture as full when the script is on it already or the list has no room.
    void add_draw_source(uint32_t tag, uint32_t script);

    bool operator==(const c_vehicle_logic_data_video&) const = default;
};

// Voices, as the peers that speak them.
struct c_vehicle_logic_data_audio
{
    std::vector<uint32_t> samples; // ids of the speaking peers
    mm_vec3d source_position;      // in the world
    float volume = 0;

    bool operator==(const c_vehicle_logic_data_audio&) const = default;
};

// The kind of link that carries a C++ type.
template <class T> inline constexpr e_logic_node_type logic_node_type_of = e_logic_node_type::power;
template <> inline constexpr e_logic_node_type logic_node_type_of<bool> = e_logic_node_type::on_off;
template <> inline constexpr e_logic_node_type logic_node_type_of<float> = e_logic_node_type::number;
template <>
inline constexpr e_logic_node_type logic_node_type_of<c_vehicle_logic_data_composite> = e_logic_node_type::composite;
template <>
inline constexpr e_logic_node_type logic_node_type_of<c_vehicle_logic_data_video> = e_logic_node_type::video;
template <>
inline constexpr e_logic_node_type logic_node_type_of<c_vehicle_logic_data_audio> = e_logic_node_type::audio;

template <class T>
concept mm_logic_value = logic_node_type_of<T>
!= e_logic_node_type::power;

// In the element at hand: pictures and voices aren't kept.
template <mm_logic_value T, class archive_type>
void serialize_logic_value(archive_type& archive, const char* name, T& value)
{
    if constexpr (logic_node_type_of<T> != e_logic_node_type::video &&
                  logic_node_type_of<T> != e_logic_node_type::audio)
        archive.serialize(name, value);
}
