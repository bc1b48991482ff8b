// Requests to stop the process: Ctrl-C, a closed terminal, or SIGTERM from a supervisor.
#pragma once

// Makes these signals set is_stop_requested instead of ending the process, and ignores SIGPIPE. Only a second Ctrl-C,
// at least a second after the first, forces the exit. A closed terminal doesn't stop a process started with nohup. Call
// it before starting any thread.
void watch_stop_signals();

bool is_stop_requested();

// From now on, another Ctrl-C or SIGTERM ends the process at once, with the status EXIT_FAILURE.
void let_next_stop_signal_exit();
