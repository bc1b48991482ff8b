// Keeps players who leave the session in the seat of a vehicle that moves or hovers. Otherwise, somebody whose
// connection fails in flight would fall out of the plane. They get up once the vehicle is parked, so that its engine
// stops, and leave a seat that is under water before they drown. After a restart of the server, those who sat during
// the save first have time to return.
#pragma once

class c_pseudo_object;
class c_scene_object_character;
struct c_attachment_vehicle;
struct c_session;

// Returns the seat to keep, if any. Call it before the character of the leaving player is released.
c_attachment_vehicle find_seat_to_keep(const c_session& session, const c_scene_object_character& character);
// Seats the released character again.
void keep_in_seat(const c_session& session, c_pseudo_object& character, const c_attachment_vehicle& seat);
// Lets those get up whose vehicle is parked now. Call it in each update of the server.
void update_absent_riders(const c_session& session);
// Moves the character of a player who returns ashore if the vehicle that carried them at sea has been removed
// meanwhile, or if others have left them in the sea. Returns why, or null if they stay. Call it before the character is
// announced.
[[nodiscard]] const char* bring_ashore(const c_session& session, c_pseudo_object& character);
// Moves arriving players out of vehicles that surround or harm them and have only loaded with their surroundings. Call
// it after the update of the streamed world.
void lead_arrivals_out(const c_session& session);
