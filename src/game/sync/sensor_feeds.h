// Fills the emitter registry's records that microphones, speakers and radars read.
#pragma once

class c_scene;
class mm_network_api;

// These run once per server update.
void update_audio_captures(c_scene& scene, const mm_network_api& network); // lists the players in earshot of each
void update_audio_sources(c_scene& scene);                                 // flags those that carry a voice
void update_vehicle_snapshots(c_scene& scene);                             // lists the vehicles that aren't loaded
