// The times of the logic steps, by which a drawn frame finds its place between two of them.
//
// A frame shows the world as it was one step ago, so that there is always a next step to move towards. What moves
// evenly in the steps then moves evenly on a screen of any frame rate.
#pragma once

#include <cstdint>

class c_step_timing
{
public:
    // `planned_ns` is the time until the next step. A slower loop is recognized after some steps.
    void record_step(uint64_t now_ns, double planned_ns);

    uint64_t get_step() const { return step; }
    // Returns the place of a frame between the steps `shown_step` (0) and `get_step` (1).
    float get_interpolation(uint64_t shown_step, uint64_t frame_ns) const;

private:
    uint64_t step = 0;
    uint64_t start_ns = 0; // when the newest step was due
    double period_ns = 16e6;
    double slowness = 1; // measured periods against planned ones
};
