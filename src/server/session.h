// What everything that acts on or for the players works with.
#pragma once

class c_application_data;
class c_application_state_game;
class mm_network_api;
class mm_platform;

struct c_session
{
    c_application_state_game& application;
    mm_platform& platform;
    c_application_data& application_data;
    mm_network_api& network;
};
