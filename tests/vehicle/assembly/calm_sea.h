// A server's sea without waves: all that vehicles need around them to be built and ticked.
#pragma once

#include "audio/sound_bank.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/weather/scene_weather.h"
#include "network/network_api.h"
#include "physics/ticking_world.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "scene/world_clock.h"
#include "vehicle/assembly/scene_vehicle.h"

struct calm_sea
{
    calm_sea() { g_is_server = true; }
    ~calm_sea() { g_is_server = false; }

    c_vehicle_tick_services begin_tick()
    {
        return {world.physics, ocean, weather, oil_spill, clock, emitters, network, platform, ++ticks};
    }

    ticking_world world;
    c_sound_bank sounds;
    c_scene_ocean ocean;
    c_scene_weather weather;
    c_scene_oil_spill oil_spill;
    c_world_clock clock;
    c_scene_emitter_registry emitters;
    mm_network_api network;
    mm_platform platform;
    uint32_t ticks = 0;
};
