// Loading of the two fonts that all interface roots share.
#pragma once

class c_application_data;
class mm_file_system;
class mm_resource_manager;

// Loads the interface font and the code font into the application data, unless they are loaded already. A font that
// can't be read is logged and stays null, so that its texts have no glyphs.
void load_interface_fonts(mm_file_system& files, mm_resource_manager& resources, c_application_data& application_data);
void release_interface_fonts(mm_resource_manager& resources, c_application_data& application_data);
