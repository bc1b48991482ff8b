// A continuous track: the convex loop around the track wheels of a body that share a type, an orientation and a plane.
#pragma once

#include "foundation/math/matrix.h"

#include <vector>

class c_scene_vehicle_component_wheel_advanced;

struct c_vehicle_track
{
    // A wheel on the loop, and the edge from it to the next one. Vectors are in the body's physics object.
    struct vertex
    {
        c_scene_vehicle_component_wheel_advanced* wheel = nullptr;
        mm_vec2i point; // in the track's plane, voxels from the origin
        mm_vec2 edge_normal;
        mm_vec3 position;
        mm_vec3 normal; // of the edge, outward
        mm_vec3 side;
        mm_mat3 basis;        // columns: edge direction, side, inward normal
        float turn_angle = 0; // from the previous edge, radians
        float links = 0;      // the edge's length in track links
    };

    struct link
    {
        mm_mat4d transform; // in the body's physics object
        bool is_on_wheel = false;
    };

    // Gives all wheels their mean speed and angle, so that they act as one drive.
    void share_spin() const;
    float get_link_radius() const; // of the links' path around a wheel
    // Places the links of the tread for the first wheel's spin angle.
    std::vector<link> place_links(float wheel_angle) const;

    std::vector<vertex> vertices;
    float length = 0;        // meters, through the wheels' centers
    float link_scale = 1;    // the length of a whole number of links, relative to `length`
    uint32_t link_count = 0; // includes 8 for the way around the wheels

    mm_mat3 rotation; // of the first wheel found, which is also the origin
    mm_vec3i origin;
    mm_vec3i axis_u, axis_w; // span the plane
    mm_vec3i axis_s;         // the axles
};
