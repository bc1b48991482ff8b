#pragma once

class mm_string;
struct mm_network_peer;

void warn(mm_network_peer& player, const mm_string& text); // by a notification
