// The file of a component definition: one element with the settings of all families, and the lists of its parts.
#pragma once

class c_definition_store;
class mm_archive;
struct c_vehicle_component_definition;

/// From the element at hand of an XML archive, into a new record. What its variants will share goes into the store.
void read_component_definition_xml(mm_archive& archive, c_vehicle_component_definition& definition,
                                   c_definition_store& store);
