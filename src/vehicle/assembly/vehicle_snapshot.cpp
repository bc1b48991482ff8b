#include "vehicle/assembly/vehicle_snapshot.h"

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/io/state_file.h"
#include "foundation/log.h"
#include "network/transport/network_channel.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"

c_vehicle_plain_text::c_vehicle_plain_text(const c_scene_vehicle& vehicle)
{
    constexpr uint32_t components_per_document = 1024; // bounds the memory of the XML tree
    const c_vehicle_serialize_context context = {.flags = 1 << c_vehicle_serialize_context::design};
    mm_string text;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
    {
        const auto is_plain = [&](uint32_t i)
        { return i < body->components.size() && !body->components[i]->as_dynamic(); };
        for (uint32_t i = 0; i < body->components.size();)
        {
            if (!is_plain(i))
            {
                ++i;
                continue;
            }
            mm_archive archive(e_archive_format::xml, true);
            for (uint32_t count = 0; count < components_per_document && is_plain(i); ++count)
                body->write_component_xml(archive, context, i++);
            archive.get_output_text(text, false);
            if (!is_plain(i))
                run_ends.push_back(text.length());
        }
    }
    compress_buffer(mm_buffer(text.data(), text.length()), compressed);
}

c_vehicle_snapshot::c_vehicle_snapshot(c_scene_vehicle& vehicle, uint32_t design_flags, mm_physics_scene* physics,
                                       mm_string name)
    : vehicle_id(vehicle.vehicle_id),
      plain_text(vehicle.plain_text),
      design(std::make_unique<mm_archive>(e_archive_format::xml, true))
{
    if (design->begin_object("vehicle"))
    {
        design->serialize("title", name);
        vehicle.serialize(*design, c_vehicle_serialize_context{.flags = design_flags,
                                                               .marks_plain_runs = plain_text != nullptr,
                                                               .printer = &design_components,
                                                               .owner_number = physics ? 0 : vehicle.owner_number});
        design->end_object();
    }
    if (!physics)
        return;
    state = std::make_unique<mm_archive>(e_archive_format::xml, true);
    vehicle.serialize_state_file(*state, *physics, &state_components);
}

c_vehicle_snapshot::~c_vehicle_snapshot() = default;

// Calls append_plain_run(text) and append_printed_run(text) in place of their markers. Attribute values escape '<', so
// nothing else looks like a marker.
template <class plain_function, class printed_function>
static mm_string fill_in_runs(const mm_string& marked, plain_function append_plain_run,
                              printed_function append_printed_run)
{
    const std::string plain_marker = std::string("<") + c_scene_vehicle_body::plain_run_element + "/>",
                      printed_marker = std::string("<") + c_component_printer::run_element + "/>";
    std::string_view rest = marked.view();
    mm_string text;
    for (size_t position = 0; (position = rest.find('<', position)) != rest.npos;)
    {
        const std::string_view found = rest.substr(position);
        const bool is_plain = found.starts_with(plain_marker);
        if (!is_plain && !found.starts_with(printed_marker))
        {
            ++position;
            continue;
        }
        text.append(rest.substr(0, position));
        if (is_plain)
            append_plain_run(text);
        else
            append_printed_run(text);
        rest.remove_prefix(position + (is_plain ? plain_marker : printed_marker).size());
        position = 0;
    }
    text.append(rest);
    return text;
}

mm_string c_vehicle_snapshot::get_design_text() const
{
    mm_string marked;
    design->get_output_text(marked, false);
    mm_buffer plain;
    if (plain_text && !plain_text->run_ends.empty() && !decompress_buffer(plain_text->compressed, plain, UINT32_MAX))
        log_fatal("The cached text of vehicle %u is corrupt.", vehicle_id);
    uint32_t plain_run = 0, printed_run = 0, run_start = 0;
    return fill_in_runs(
        marked,
        [&](mm_string& text)
        {
            const uint32_t run_end = plain_text->run_ends[plain_run++];
            text.append(std::string_view(reinterpret_cast<const char*>(plain.data) + run_start, run_end - run_start));
            run_start = run_end;
        },
        [&](mm_string& text) { design_components.append_run(printed_run++, text); });
}

mm_buffer c_vehicle_snapshot::get_compressed_design() const
{
    const mm_string text = get_design_text();
    mm_buffer compressed;
    compress_buffer(mm_buffer(text.data(), text.length()), compressed);
    return compressed;
}

mm_string c_vehicle_snapshot::get_state_text() const
{
    mm_string marked;
    state->get_output_text(marked, false);
    uint32_t run = 0;
    return fill_in_runs(
        marked, [](mm_string&) {}, [&](mm_string& text) { state_components.append_run(run++, text); });
}

bool c_vehicle_snapshot::write_files(mm_file_system& files) const
{
    return files.write_user_text_file_bin(get_vehicle_file_path(vehicle_id), get_design_text()) &&
           files.write_user_text_file(get_vehicle_state_file_path(vehicle_id), get_state_text());
}

static uint32_t get_state_size(c_scene_vehicle& vehicle)
{
    return vehicle.write_state({.flags = 1 << c_vehicle_serialize_context::running}).size;
}

bool can_be_sent(c_scene_vehicle& vehicle, const mm_buffer& compressed_design)
{
    constexpr uint32_t max_other_fields = 64; // bytes
    return uint64_t{compressed_design.size} + get_state_size(vehicle) <=
           mm_network_channel::max_payload_size - max_other_fields;
}

bool can_be_sent(c_scene_vehicle& vehicle, const mm_string& text, c_vehicle_component_definition_library& definitions)
{
    // Loading adds the state of compartments and networks, which is smaller than the rest.
    constexpr uint32_t surely_fits = mm_network_channel::max_payload_size / 4;
    if (uint64_t{text.length()} + get_state_size(vehicle) <= surely_fits)
        return true;
    c_scene_vehicle loaded({});
    const mm_buffer design(text.data(), text.length());
    mm_buffer compressed;
    compress_buffer(design, compressed);
    return loaded.load({.library = &definitions, .flags = 1 << c_vehicle_serialize_context::design}, design,
                       e_archive_format::xml) &&
           can_be_sent(loaded, compressed);
}
