// The composite, video and audio values that logic links carry.
#pragma once

#include "foundation/math/vector.h"
#include "logic/links/logic_node_definition.h"

#include <vector>

// 32 on/off channels and 32 number channels. Scripts pack data into the numbers, so links copy them bit for bit. A
// component that uses one as a control input must read it with get_number.
struct c_vehicle_logic_data_composite
{
    static constexpr uint32_t channel_count = 32;

    uint32_t mask = 0; // bit n is on/off channel n + 1
    float channels[channel_count] = {};

    // Channels are indexed from 0. An out-of-range channel reads as off or 0 and ignores writes.
    bool get_bool(uint32_t channel) const { return channel < channel_count && mask >> channel & 1; }
    void set_bool(uint32_t channel, bool on);
    float get_number(uint32_t channel) const; // returns 0 for a non-finite value

    void serialize(mm_archive& archive);
    bool operator==(const c_vehicle_logic_data_composite&) const = default;
};

// A video signal: a camera image and the scripts that draw on top of it.
struct c_vehicle_logic_data_video
{
    static constexpr uint32_t max_draw_sources = 32;

    struct c_draw_source
    {
        uint32_t tag = 0;
        uint32_t script = 0; // unique in this process and never reused, so it may outlive the script

        bool operator==(const c_draw_source&) const = default;
    };

    // Identifies the camera for the renderer. Logic components only pass it on.
    uint32_t picture_source[2] = {};
    uint64_t picture_source_object = 0;
    uint32_t picture_source_flags = 0;

    float signal = 0; // strength, 0 to 1
    c_draw_source draw_sources[max_draw_sources];
    uint32_t draw_source_count = 0;
    bool draw_sources_full = false; // once set, no more scripts are added
    bool via_radio = false;

    // Appends a script. Sets draw_sources_full instead if the script is already listed or the list is full.
    void add_draw_source(uint32_t tag, uint32_t script);

    bool operator==(const c_vehicle_logic_data_video&) const = default;
};

// An audio signal, represented by the ids of the peers whose voices it carries.
struct c_vehicle_logic_data_audio
{
    std::vector<uint32_t> samples; // ids of the speaking peers
    mm_vec3d source_position;      // world space
    float volume = 0;

    bool operator==(const c_vehicle_logic_data_audio&) const = default;
};

// The link type that carries a C++ type.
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

// Serializes a link value in the current element. Video and audio values are not saved.
template <mm_logic_value T, class archive_type>
void serialize_logic_value(archive_type& archive, const char* name, T& value)
{
    if constexpr (logic_node_type_of<T> != e_logic_node_type::video &&
                  logic_node_type_of<T> != e_logic_node_type::audio)
        archive.serialize(name, value);
}
