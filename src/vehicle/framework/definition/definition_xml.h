// Reader for component definition files.
#pragma once

class c_definition_store;
class mm_archive;
struct c_vehicle_component_definition;

// Reads the archive's current XML element into a new record. Data shared by the variants goes into the store.
void read_component_definition_xml(mm_archive& archive, c_vehicle_component_definition& definition,
                                   c_definition_store& store);
