// The dedicated server from its start to its end.
#pragma once

// Returns the process's exit status once the operator ends the server, or at once when it can't start.
int server_main(int argc, const char* const* argv);
