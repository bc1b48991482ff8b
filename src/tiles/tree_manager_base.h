// The query that lower-level systems need from the tree manager.
#pragma once

struct mm_vec3d;

class c_tree_manager_base
{
public:
    virtual float get_fire_intensity(const mm_vec3d& position) const = 0; // of burning trees, 0 to 1

protected:
    ~c_tree_manager_base() = default;
};
