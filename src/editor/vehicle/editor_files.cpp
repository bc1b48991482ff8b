#include "editor/vehicle/editor_files.h"

#include "editor/vehicle/triangle_mesh.h"
#include "foundation/io/archive.h"
#include "foundation/io/file_name.h"
#include "foundation/io/xml_document.h"
#include "foundation/log.h"
#include "serialisation/player_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/definition/definition_library.h"

#include <cstdio>

namespace
{
constexpr const char* autosave_stem = "data/vehicles/tmp/autosave";
// The autosave's design if another file has it, too. No XML file, because those in this folder are listed as vehicles.
constexpr const char* stored_autosave_path = "data/vehicles/tmp/stored_autosave.txt";
constexpr const char* recovery_stem = "data/backups/unsaved_vehicle";

mm_string get_backup_stem(uint32_t slot)
{
    return "data/backups/vehicles/autosave" + mm_string::from_int(slot % design_backup_count, "%u");
}

// The server adds the player to the authors of a vehicle that has none.
mm_string remove_authors(const mm_string& design)
{
    constexpr std::string_view start = "<authors>", end = "</authors>";
    const std::string_view text = design;
    const size_t first = text.find(start), last = text.find(end);
    if (first == text.npos || last == text.npos)
        return design;
    return mm_string(text.substr(0, first)) + "<authors/>" + text.substr(last + end.size());
}

// Writes a design with the vehicle's name, which the names of autosaves and backups don't say.
mm_string write_named_design(c_scene_vehicle& vehicle, mm_string name)
{
    mm_archive archive(e_archive_format::xml, /*is_writing*/ true);
    mm_string text;
    if (archive.begin_object("vehicle"))
    {
        archive.serialize("title", name, "");
        vehicle.serialize(archive, {.flags = 1 << c_vehicle_serialize_context::design});
        archive.end_object();
    }
    archive.get_output_text(text, false);
    return text;
}

mm_string remove_name(const mm_string& design)
{
    constexpr std::string_view start = "<vehicle title=\"";
    const std::string_view text = design;
    const size_t first = text.find(start), last = first == text.npos ? first : text.find('"', first + start.size());
    if (last == text.npos)
        return design;
    return mm_string(text.substr(0, first)) + "<vehicle" + text.substr(last + 1);
}

// The game's x axis points the other way than that of PLY files, so x is negated. This also turns the triangles'
// winding.
std::string write_ply(const c_triangle_mesh& mesh)
{
    std::string text = "ply\nformat ascii 1.0\nelement vertex " + std::to_string(mesh.vertices.size()) +
                       "\nproperty float x\nproperty float y\nproperty float z\n"
                       "property float nx\nproperty float ny\nproperty float nz\n"
                       "property uchar red\nproperty uchar green\nproperty uchar blue\nelement face " +
                       std::to_string(mesh.indices.size() / 3) +
                       "\nproperty list uchar uint vertex_indices\nend_header\n";
    char line[1400]; // holds any three doubles and three floats
    for (const auto& [p, n, c] : mesh.vertices)
    {
        std::snprintf(line, sizeof line, "%f %f %f %f %f %f %u %u %u\n", 0 - p.x, p.y, p.z, 0 - n.x, n.y, n.z, c.r, c.g,
                      c.b);
        text += line;
    }
    for (size_t i = 0; i + 2 < mesh.indices.size(); i += 3)
    {
        std::snprintf(line, sizeof line, "3 %u %u %u\n", mesh.indices[i], mesh.indices[i + 1], mesh.indices[i + 2]);
        text += line;
    }
    return text;
}
} // namespace

mm_string c_editor_files::write_design(c_scene_vehicle& vehicle)
{
    return vehicle.write_text(1 << c_vehicle_serialize_context::design);
}

bool c_editor_files::is_same_design(const mm_string& a, const mm_string& b)
{
    return remove_authors(remove_name(a)) == remove_authors(remove_name(b));
}

void c_editor_files::list_unknown_components(const mm_string& design,
                                             const c_vehicle_component_definition_library& library,
                                             c_component_count_list& unknown)
{
    using xml = mm_xml_document;
    xml document(false);
    if (!document.parse_text(design))
        return;
    const mm_xml_node* const bodies = xml::first_child(xml::first_child(document.root(), "vehicle"), "bodies");
    for (const mm_xml_node* body = xml::first_child(bodies, "body"); body; body = xml::next_sibling(body, "body"))
        for (mm_xml_node* component = xml::first_child(xml::first_child(body, "components")); component;
             component = xml::next_sibling(component))
        {
            const bool is_old = std::string_view(xml::get_name(component)) == "component_class";
            mm_string name;
            uint32_t mirror_bits = 0;
            document.serialize_string(component, is_old ? "definition" : "d", name, is_old ? "" : "01_block");
            document.serialize_u32(component, is_old ? "trans_index" : "t", mirror_bits, 0);
            if (!name.empty() && (mirror_bits > 7 || !library.find_definition(name)))
                unknown.add(name, 1);
        }
}

bool c_editor_files::exists(const mm_string& name) const
{
    return is_plain_file_name(name) && files.user_file_exists(get_vehicle_path(name));
}

bool c_editor_files::has_autosave() const
{
    return files.user_file_exists(mm_string(autosave_stem) + ".xml");
}

bool c_editor_files::is_missing(const mm_string& path, mm_file_root root) const
{
    return root == mm_file_root::user ? !files.user_file_exists(path) : files.is_file_missing(root, path);
}

void c_editor_files::remove(const mm_string& name)
{
    if (!is_plain_file_name(name))
        return;
    for (const char* const extension : {".xml", ".png"})
        files.delete_user_path("data/vehicles/" + name + extension, /*recursive*/ false);
    files.delete_user_path(stored_autosave_path, /*recursive*/ false);
    stored_design = "";
    is_autosave_stored = false;
}

// Keeps one copy of each design, so that an idle editor, or vehicles that are edited in turn, don't push others out.
bool c_editor_files::back_up(const mm_string& stem)
{
    mm_string design, other;
    if (!files.read_user_text_file(stem + ".xml", design))
        return true;
    const mm_string backup = get_backup_stem(backup_slot);
    for (uint32_t age = 1; age < design_backup_count; ++age)
    {
        const mm_string earlier = get_backup_stem(backup_slot + design_backup_count - age);
        if (!files.read_user_text_file(earlier + ".xml", other) || remove_name(other) != remove_name(design))
            continue;
        if (age == 1)
            return true;
        for (const char* const extension : {".xml", ".png"}) // The oldest backup takes the place of the earlier copy.
        {
            files.delete_user_path(earlier + extension, /*recursive*/ false);
            if (files.user_file_exists(backup + extension) &&
                !files.move_user_path(backup + extension, earlier + extension))
                return false;
        }
        break;
    }
    if (!files.write_user_text_file(backup + ".xml", design))
        return false;
    if (!files.user_file_exists(stem + ".png") || !files.copy_user_file(stem + ".png", backup + ".png"))
        files.delete_user_path(backup + ".png", /*recursive*/ false); // it shows the slot's previous vehicle
    backup_slot = (backup_slot + 1) % design_backup_count;
    return true;
}

bool c_editor_files::write(c_scene_vehicle& vehicle, const mm_string& stem, const mm_string& name)
{
    if (!files.write_user_text_file(stem + ".xml", write_named_design(vehicle, name)))
        return false;
    files.delete_user_path(stem + ".png", /*recursive*/ false); // it shows the previous vehicle
    if (save_thumbnail)
        save_thumbnail(vehicle, stem + ".png");
    return true;
}

bool c_editor_files::save(c_scene_vehicle& vehicle, const mm_string& name)
{
    if (!is_plain_file_name(name))
        return false;
    back_up("data/vehicles/" + name);
    if (!write(vehicle, "data/vehicles/" + name, name))
        return false;
    set_stored_design(vehicle);
    return true;
}

void c_editor_files::set_stored_design(c_scene_vehicle& vehicle)
{
    stored_design = remove_authors(write_design(vehicle));
}

// Without what the last session knew, an example vehicle in its autosave would count as the player's own design.
void c_editor_files::restore_stored_design()
{
    mm_string design, autosaved;
    if (!files.read_user_text_file(stored_autosave_path, design) ||
        !files.read_user_text_file(mm_string(autosave_stem) + ".xml", autosaved) || !is_same_design(autosaved, design))
        return;
    is_autosave_stored = true;
    if (stored_design.empty())
        stored_design = design;
}

bool c_editor_files::autosave(c_scene_vehicle& vehicle, const mm_string& name)
{
    if (!write_autosave(vehicle, name))
        return false;
    delete_recovery_copy();
    return true;
}

bool c_editor_files::write_autosave(c_scene_vehicle& vehicle, const mm_string& name)
{
    if (autosaved_design.empty())
        restore_stored_design();
    mm_string design = remove_authors(write_design(vehicle));
    if (!is_autosave_stored && design != autosaved_design)
        back_up(autosave_stem);
    if (editing::list_components(vehicle).size() <= 1)
        return true;
    if (!write(vehicle, autosave_stem, name))
        return false;
    is_autosave_stored = design == stored_design;
    autosaved_design = std::move(design);
    if (is_autosave_stored)
        return files.write_user_text_file(stored_autosave_path, autosaved_design);
    files.delete_user_path(stored_autosave_path, /*recursive*/ false);
    return true;
}

void c_editor_files::delete_recovery_copy()
{
    for (const char* const extension : {".xml", ".png"})
        files.delete_user_path(mm_string(recovery_stem) + extension, /*recursive*/ false);
    recovery_design = "";
}

bool c_editor_files::write_recovery_copy(c_scene_vehicle& vehicle, const mm_string& name)
{
    mm_string design = remove_authors(write_design(vehicle));
    if (design == recovery_design || editing::list_components(vehicle).size() <= 1)
        return true;
    if (design == autosaved_design || design == stored_design)
    {
        delete_recovery_copy();
        return true;
    }
    if (!write(vehicle, recovery_stem, name))
        return false;
    recovery_design = std::move(design);
    return true;
}

void c_editor_files::restore_recovery_copy()
{
    if (!files.user_file_exists(mm_string(recovery_stem) + ".xml"))
        return;
    if (autosaved_design.empty())
        restore_stored_design();
    if (!is_autosave_stored && !back_up(autosave_stem))
        return log_line("The unsaved vehicle stays in %s.xml, because the last autosave can't be moved.",
                        recovery_stem);
    files.delete_user_path(stored_autosave_path, /*recursive*/ false);
    autosaved_design = "";
    is_autosave_stored = false;
    for (const char* const extension : {".png", ".xml"})
    {
        const mm_string copy = mm_string(recovery_stem) + extension, autosave = mm_string(autosave_stem) + extension;
        files.delete_user_path(autosave, /*recursive*/ false);
        if (files.user_file_exists(copy) && !files.move_user_path(copy, autosave))
            log_line("The unsaved vehicle can't be moved from %s to %s.", copy.c_str(), autosave.c_str());
    }
}

mm_string c_editor_files::read_name(const mm_string& path) const
{
    mm_string text;
    return files.read_user_text_file(path, text) ? get_name(text) : "";
}

mm_string c_editor_files::get_name(const mm_string& design)
{
    mm_string name;
    mm_archive archive(e_archive_format::xml, /*is_writing*/ false);
    if (archive.load_text(design) && archive.begin_object("vehicle"))
    {
        archive.serialize("title", name, "");
        archive.end_object();
    }
    return name;
}

std::unique_ptr<c_scene_vehicle> c_editor_files::load(const mm_string& path, mm_file_root root,
                                                      c_vehicle_component_definition_library& library,
                                                      c_component_count_list& overlapping,
                                                      c_component_count_list& unknown) const
{
    auto vehicle = std::make_unique<c_scene_vehicle>(mm_mat4d{});
    if (!vehicle->load_from_file(files, path, root, library, overlapping))
        return nullptr;
    mm_string design;
    if (std::exchange(vehicle->is_incomplete, false) &&
        (root == mm_file_root::user ? files.read_user_text_file(path, design)
                                    : !files.read_text_file(root, path, design)))
        list_unknown_components(design, library, unknown);
    vehicle->drop_invalid_parts();
    return vehicle->bodies.empty() ? nullptr : std::move(vehicle);
}

bool c_editor_files::is_export_name(const mm_string& name)
{
    mm_ring_queue<mm_string> parts;
    name.split("/", parts);
    return !parts.empty() && std::ranges::all_of(parts, [](const mm_string& part) { return is_plain_file_name(part); });
}

bool c_editor_files::export_mesh(c_scene_vehicle& vehicle, const mm_string& name)
{
    return is_export_name(name) &&
           files.write_user_text_file(get_export_path(name), write_ply(build_triangle_mesh(vehicle)));
}
