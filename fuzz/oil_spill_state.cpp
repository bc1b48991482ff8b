// Loads untrusted oil spill state: XML settings up to the first zero byte, then the grids.
#include "environment/oil/scene_oil_spill.h"
#include "foundation/io/archive.h"
#include "require.h"

#include <algorithm>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const uint8_t* const settings_end = std::find(data, data + size, 0);
    mm_archive archive(e_archive_format::xml, false);
    static c_scene_oil_spill oil; // too large for the stack
    oil.start_session();
    if (archive.load_text(std::string_view(reinterpret_cast<const char*>(data), settings_end - data)) &&
        archive.begin_object("oil_spill"))
        oil.serialize_settings(archive);
    // Repeat the remaining input until both grids are full.
    static mm_buffer bytes;
    bytes.resize(2 * c_scene_oil_spill::cell_count * sizeof(float));
    const uint8_t* const rest = std::min(settings_end + 1, data + size);
    size_t filled = std::min<size_t>(data + size - rest, bytes.size);
    std::copy_n(rest, filled, bytes.data);
    for (; filled > 0 && filled < bytes.size; filled = std::min<size_t>(2 * filled, bytes.size))
        std::copy_n(bytes.data, std::min(filled, bytes.size - filled), bytes.data + filled);
    if (filled > 0)
    {
        mm_byte_stream stream(bytes, false);
        oil.serialize_data(stream);
    }

    oil.add_oil(10, -1, {1e300, 0, -7});
    for (int step = 0; step < 3; ++step)
        static_cast<void>(oil.update());
    require(std::isfinite(oil.get_oil_amount({0, 0, 0})));
    return 0;
}
