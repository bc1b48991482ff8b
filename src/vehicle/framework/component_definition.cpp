#include "vehicle/framework/component_definition.h"

#include <btBulletCollisionCommon.h>

c_vehicle_component_definition::c_vehicle_component_definition() = default;
c_vehicle_component_definition::~c_vehicle_component_definition() = default;
