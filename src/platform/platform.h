// The process's one platform object: files, HTTP requests and the window system. Built first and destroyed last.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "foundation/io/file_system.h"
#include "platform/http_threads.h"
#include "platform/platform_api.h"

#include <memory>

class mm_http_manager_task;
class mm_immediate_drawing;
struct mm_player_audio_stream;

class mm_platform : public mm_platform_api
{
public:
    mm_platform();
    ~mm_platform();

    // Cancels and takes ownership of an unwanted request, so that the caller needn't wait for it. Thread-safe.
    void abandon(std::unique_ptr<mm_http_manager_task> task);
    void delete_abandoned_tasks(); // deletes the finished ones; the main thread calls it once per frame

    // Creates the stream of a player's voice. It ends with the last handle that isn't the platform's own.
    mm_shared_ptr<mm_player_audio_stream> create_audio_stream();

    mm_file_system file_system;
    mm_immediate_drawing* line_drawing = nullptr; // the application state's

private:
    std::mutex abandoned_lock;
    mm_ring_queue<std::unique_ptr<mm_http_manager_task>> abandoned;
    mm_ring_queue<mm_shared_ptr<mm_player_audio_stream>> audio_streams; // logic thread only

public:
    mm_http_threads http_threads; // declared after the tasks that it may still hold
};
