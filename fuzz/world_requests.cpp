// Sends arbitrary request lists to a populated world, in simulated time. A byte before each list selects one of the
// three players as its sender (bits 0 and 1) and the number of ticks that follow it (bits 2 and 3).
#include "populated_world.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    played_session& world = get_fuzzed_world(start_populated_world);
    mm_buffer input(data, static_cast<uint32_t>(size));
    mm_byte_stream stream(input, false);
    for (uint32_t lists = 0; lists < 16 && stream.bytes_left > 0; ++lists)
    {
        uint8_t choice = 0;
        stream.serialize_value(choice);
        c_request_list requests;
        serialize_request_list(requests, stream);
        play_tick(world, static_cast<uint16_t>(1 + (choice & 3) % player_count), std::move(requests));
        for (int32_t ticks = choice >> 2 & 3; ticks > 0; --ticks)
            play_tick(world, 0, {});
    }
    check_numbers(world.scene);
    return 0;
}
