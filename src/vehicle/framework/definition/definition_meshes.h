// Loads the meshes of a component definition: those named in its file and those of its family.
#pragma once

class c_definition_store;
class mm_file_system;
struct c_vehicle_component_definition;

// Call after the definition's file has been read. Each mesh file is read only once per store.
void load_definition_meshes(mm_file_system& files, c_vehicle_component_definition& definition,
                            c_definition_store& store);
