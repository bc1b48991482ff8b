// A vehicle's files as they are at one tick, for another thread to print and write.
//
// Most components are plain blocks whose design never changes, so their XML is printed once, on the loading thread. A
// snapshot only prints the rest, and its XML tree has a marker for each run of components. The damage of plain
// components is therefore only in the state.
#pragma once

#include "foundation/string.h"
#include "vehicle/body/component_printer.h"

#include <memory>
#include <vector>

class c_scene_vehicle;
class c_vehicle_component_definition_library;
class mm_archive;
class mm_file_system;
class mm_physics_scene;

// The XML of all runs of plain components, in body and component order.
struct c_vehicle_plain_text
{
    explicit c_vehicle_plain_text(const c_scene_vehicle& vehicle);

    mm_buffer compressed;
    std::vector<uint32_t> run_ends; // offsets in the uncompressed text
};

// The constructor runs on the logic thread; the other functions run on any thread.
class c_vehicle_snapshot
{
public:
    // Takes the design with the given serialization flags and, for the editor, the name. With `physics` it also takes
    // the state, for a save; without, the design is for clients and has the owner's number.
    c_vehicle_snapshot(c_scene_vehicle& vehicle, uint32_t design_flags, mm_physics_scene* physics = nullptr,
                       mm_string name = "");
    ~c_vehicle_snapshot();

    mm_string get_design_text() const;
    mm_buffer get_compressed_design() const; // as it is sent to clients
    mm_string get_state_text() const;
    // Writes both files into the working folder.
    [[nodiscard]] bool write_files(mm_file_system& files) const;

    const uint32_t vehicle_id;

private:
    const std::shared_ptr<const c_vehicle_plain_text> plain_text;
    c_component_printer design_components, state_components;
    std::unique_ptr<mm_archive> design, state;
};

// A client receives a vehicle's design and state in one message, and nobody may run into a vehicle that players can't
// see. This returns whether a vehicle that c_scene_vehicle::load has prepared fits into the message.
bool can_be_sent(c_scene_vehicle& vehicle, const mm_buffer& compressed_design);
// The same for one that has only been read from this text.
bool can_be_sent(c_scene_vehicle& vehicle, const mm_string& text, c_vehicle_component_definition_library& definitions);
