#include "editor/microcontroller/microprocessor_files.h"

#include "foundation/io/archive.h"
#include "foundation/io/file_name.h"
#include "foundation/io/texture_file.h"
#include "foundation/log.h"
#include "logic/microprocessor/microprocessor_definition.h"
#include "serialisation/player_settings.h"
#include "serialisation/vehicle_serialize_context.h"

static constexpr c_vehicle_serialize_context design_file_context = {.flags = 1u << c_vehicle_serialize_context::design};

static constexpr const char* unsaved_path = "data/backups/unsaved_microcontroller.xml";

static mm_string get_backup_stem(uint32_t slot)
{
    return microprocessor_backup_folder + mm_string::from_int(static_cast<int32_t>(slot), "autosave%u");
}

static void backup_microprocessor_files(mm_file_system& files, const mm_string& stem, uint32_t& slot)
{
    const mm_string backup = get_backup_stem(slot);
    bool is_copied = false;
    for (const char* const extension : {".xml", ".png"})
        is_copied |= files.copy_user_file(stem + extension, backup + extension);
    if (is_copied)
        slot = (slot + 1) % design_backup_count;
}

// Draws the framed symbol on a tile. This needs no OpenGL context.
static void render_microprocessor_thumbnail(const c_microprocessor_definition& definition, mm_image& image)
{
    constexpr int32_t side = 512, tile_radius = 170, cell = 13, cells = c_microprocessor_definition::symbol_size;
    constexpr mm_color8 background = {16, 16, 16, 255}, tile = {64, 64, 64, 255}, unset = {128, 128, 128, 255},
                        set = {220, 220, 220, 255};
    image.allocate(e_image_format::rgba, side, side);
    for (int32_t y = 0; y < side; ++y)
    {
        for (int32_t x = 0; x < side; ++x)
        {
            const int32_t radius = std::max(std::abs(2 * x + 1 - side), std::abs(2 * y + 1 - side)) / 2;
            mm_color8 color = radius < cell * (cells / 2 + 1) ? unset : radius < tile_radius ? tile : background;
            constexpr int32_t first = (side - cell * cells) / 2;
            if (radius < cell * cells / 2 && definition.symbol[(y - first) / cell] >> (x - first) / cell & 1)
                color = set;
            std::memcpy(image.data.data + y * image.row_stride + x * 4, &color, 4);
        }
    }
}

mm_string write_microprocessor(c_microprocessor_definition& definition)
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("microprocessor", definition, design_file_context);
    mm_string text;
    archive.get_output_text(text, true);
    return text;
}

static bool write_microprocessor_files(mm_file_system& files, c_microprocessor_definition& definition,
                                       const mm_string& stem)
{
    if (!files.write_user_text_file(stem + ".xml", write_microprocessor(definition)))
        return false;
    mm_image thumbnail;
    render_microprocessor_thumbnail(definition, thumbnail);
    if (!files.write_user_png(thumbnail, stem + ".png"))
        log_line("Could not write the thumbnail %s.png", stem.c_str());
    return true;
}

bool save_microprocessor(mm_file_system& files, c_microprocessor_definition& definition, const mm_string& name,
                         uint32_t& backup_slot)
{
    if (!is_plain_file_name(name))
        return false;
    const mm_string stem = saved_microprocessor_folder + name;
    backup_microprocessor_files(files, stem, backup_slot);
    return write_microprocessor_files(files, definition, stem);
}

bool back_up_microprocessor(mm_file_system& files, c_microprocessor_definition& definition, uint32_t& backup_slot)
{
    if (!write_microprocessor_files(files, definition, get_backup_stem(backup_slot)))
        return false;
    backup_slot = (backup_slot + 1) % design_backup_count;
    return true;
}

bool write_unsaved_microprocessor(mm_file_system& files, const mm_string& design)
{
    return files.write_user_text_file(unsaved_path, design);
}

void delete_unsaved_microprocessor(mm_file_system& files)
{
    files.delete_user_path(unsaved_path, /*recursive*/ false);
}

void restore_unsaved_microprocessor(mm_file_system& files, uint32_t& backup_slot)
{
    if (!files.user_file_exists(unsaved_path))
        return;
    if (c_microprocessor_definition design; read_microprocessor(files, mm_file_root::user, unsaved_path, design) &&
                                            back_up_microprocessor(files, design, backup_slot))
        delete_unsaved_microprocessor(files);
    else
        log_line("The unsaved microcontroller %s can't be moved into the backups.", unsaved_path);
}

bool read_microprocessor(mm_file_system& files, mm_file_root root, const mm_string& path,
                         c_microprocessor_definition& out)
{
    mm_string text;
    const bool is_read =
        root == mm_file_root::user ? files.read_user_text_file(path, text) : !files.read_text_file(root, path, text);
    mm_archive archive(e_archive_format::xml, false);
    if (!is_read || !archive.load_text(text) || !archive.begin_object("microprocessor"))
        return false;
    out.reset();
    out.serialize(archive, design_file_context);
    archive.end_object();
    return true;
}
