// Which meshes a component definition has: those that its file names, and those that all of its family have.
#pragma once

class c_definition_store;
class mm_file_system;
struct c_vehicle_component_definition;

/// For a definition whose file has been read. Each mesh file is read once, whoever else names it.
void load_definition_meshes(mm_file_system& files, c_vehicle_component_definition& definition,
                            c_definition_store& store);
