// The dedicated server's entry point.
#pragma once

// Runs the server until the operator stops it, or until it fails to start. Returns the exit status.
int server_main(int argc, const char* const* argv);
