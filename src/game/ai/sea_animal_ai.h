// Decides where sharks, whales and the kraken swim and what they attack. Server only.
#pragma once

class c_scene;
class c_scene_object_animal;
class mm_network_api;

// Runs one tick of decisions, and sends the animal's goal to the clients if it has changed.
void update_sea_animal(c_scene& scene, mm_network_api& network, c_scene_object_animal& animal);
