#include "logic/links/logic_data.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"

void c_vehicle_logic_data_composite::set_bool(uint32_t channel, bool on)
{
    if (channel < channel_count)
        mask = (mask & ~(1u << channel)) | uint32_t(on) << channel;
}

float c_vehicle_logic_data_composite::get_number(uint32_t channel) const
{
    return channel < channel_count ? finite_or_zero(channels[channel]) : 0.0f;
}

void c_vehicle_logic_data_composite::serialize(mm_archive& archive)
{
    archive.serialize("bools", mask);
    for (uint32_t i = 0; i < channel_count; ++i)
    {
        const char name[] = {char('0' + (i + 1) / 10), char('0' + (i + 1) % 10), 0};
        archive.serialize(name, channels[i]);
    }
}

void c_vehicle_logic_data_video::add_draw_source(uint32_t tag, uint32_t script)
{
    for (uint32_t i = 0; i < draw_source_count; ++i)
        draw_sources_full |= draw_sources[i].script == script;
    draw_sources_full |= draw_source_count == max_draw_sources;
    if (!draw_sources_full)
        draw_sources[draw_source_count++] = {tag, script};
}
