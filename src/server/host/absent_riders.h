// Keeps players who leave the session in the seat of a vehicle that moves or hovers. Otherwise, somebody whose
// connection fails in flight would fall out of the plane. They get up once the vehicle is parked, so that its engine
// stops.
#pragma once

#include <cstdint>
#include <vector>

class c_scene_object_character;
struct c_attachment_vehicle;
struct c_session;

class c_absent_riders
{
public:
    // Returns the seat to keep, if any. Call it before the character of the leaving player is released.
    static c_attachment_vehicle find_seat_to_keep(const c_session& session, const c_scene_object_character& character);

    // Seats the released character again.
    void keep(const c_session& session, uint32_t character_id, const c_attachment_vehicle& seat);
    // Call it in each update of the server.
    void update(const c_session& session);

private:
    std::vector<uint32_t> character_ids;
    uint32_t update_count = 0;
};
