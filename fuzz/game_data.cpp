// Reads game progress and settings from a save (XML) or a snapshot (binary). The first byte selects the format.
#include "serialisation/game_data.h"
#include "foundation/io/archive.h"
#include "serialisation/game_settings.h"
#include "write_object.h"

#include <cstdio>
#include <cstdlib>

namespace
{

struct saved_session
{
    void serialize(mm_archive& archive) { archive.serialize("game_data", data, settings); }

    c_game_data data;
    c_game_settings settings;
};

void read(e_archive_format format, const mm_buffer& bytes, saved_session& session)
{
    mm_archive archive(format, false);
    if (archive.load_buffer(bytes))
        archive.serialize("scene", session);
}

void check(bool holds, const char* what)
{
    if (holds)
        return;
    std::fprintf(stderr, "%s\n", what);
    std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0)
        return 0;
    const e_archive_format format = data[0] & 1 ? e_archive_format::binary : e_archive_format::xml;
    saved_session session;
    read(format, mm_buffer(data + 1, static_cast<uint32_t>(size - 1)), session);

    const c_game_mode_settings& mode = session.settings.mode;
    check(mode.day_night_length >= 1 && mode.day_night_length <= 1440, "the day has no length");
    check(mode.sunrise >= 0.01f && mode.sunset <= 0.99f, "the sun doesn't rise or set");
    const mm_string& save = session.data.rogue_mode_save;
    check(save.empty() || save == get_save_name(save), "a save would leave its folder");

    // The loaded state must round-trip unchanged.
    saved_session copy;
    const mm_buffer written = write_object(e_archive_format::binary, "scene", session);
    read(e_archive_format::binary, written, copy);
    check(write_object(e_archive_format::binary, "scene", copy) == written, "a snapshot changes when it's read");
    return 0;
}
