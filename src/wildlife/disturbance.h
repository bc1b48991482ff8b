// Something that scares birds and fish during one tick.
#pragma once

#include <vector>

#include "foundation/math/values.h"
#include "foundation/math/vector.h"

struct c_wildlife_disturbance
{
    // How far an animal keeps away, as squared distances in meters.
    struct shyness
    {
        float margin;        // added to the squared radius of an explosion or vehicle
        float still;         // from a character that has not moved
        float movement_gain; // added once the character has moved 8 m
    };

    bool scares(const mm_vec3d& point, const shyness& range) const
    {
        const float reach_squared = is_character ? range.still + range.movement_gain * min(movement, 64.0f) / 64
                                                 : radius * radius + range.margin;
        return vec3d_distance_squared(position, point) < reach_squared;
    }

    bool is_character = false;
    mm_vec3d position;
    float radius = 0;
    float movement = 0; // the squared distance of a character from where it was spawned
};

using c_wildlife_disturbances = std::vector<c_wildlife_disturbance>;

// Returns the first disturbance that scares an animal at the point, or null.
inline const c_wildlife_disturbance* find_scare(const c_wildlife_disturbances& disturbances, const mm_vec3d& point,
                                                const c_wildlife_disturbance::shyness& range)
{
    for (const c_wildlife_disturbance& disturbance : disturbances)
    {
        if (disturbance.scares(point, range))
            return &disturbance;
    }
    return nullptr;
}
