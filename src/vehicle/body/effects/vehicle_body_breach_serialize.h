// The breaches in a body's state, so that a leaking ship goes on leaking when it is loaded again, and for players who
// join later.
#pragma once

class c_scene_vehicle_body;
class mm_archive;

// Reading adds to the body's breaches. Call it after the components' damage has been read.
void serialize_breaches(mm_archive& archive, c_scene_vehicle_body& body);
