// The player's saved microcontrollers: an XML file and a thumbnail each, with rotating backups.
#pragma once

#include "foundation/io/file_system.h"

class c_microprocessor_definition;

inline constexpr const char* saved_microprocessor_folder = "data/microprocessors/";
inline constexpr const char* microprocessor_backup_folder = "data/backups/microprocessors/";

// Copies the files that it replaces into `backup_slot`, and then advances that. Fails for a name that isn't one plain
// path component.
[[nodiscard]] bool save_microprocessor(mm_file_system& files, c_microprocessor_definition& definition,
                                       const mm_string& name, uint32_t& backup_slot);
// Writes the design straight into `backup_slot`, and then advances that.
[[nodiscard]] bool back_up_microprocessor(mm_file_system& files, c_microprocessor_definition& definition,
                                          uint32_t& backup_slot);
// The copy of unsaved changes is for the case that the program dies. A later session moves it into `backup_slot`.
[[nodiscard]] bool write_unsaved_microprocessor(mm_file_system& files, const mm_string& design);
void delete_unsaved_microprocessor(mm_file_system& files);
void restore_unsaved_microprocessor(mm_file_system& files, uint32_t& backup_slot);
// Returns the design as it is saved.
mm_string write_microprocessor(c_microprocessor_definition& definition);
// Fails if the file is unreadable or holds no microcontroller.
[[nodiscard]] bool read_microprocessor(mm_file_system& files, mm_file_root root, const mm_string& path,
                                       c_microprocessor_definition& out);
