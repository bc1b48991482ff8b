// Runs the server and its players as separate processes.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include <sys/types.h>

#include "support/test_folder.h"

class running_program
{
public:
    // The first argument names a program of this build, or is an absolute path. Only root can choose another user.
    explicit running_program(const std::vector<std::string>& arguments, bool on_terminal = false, uid_t user = 0);
    ~running_program(); // kills the program if it is still running
    running_program(const running_program&) = delete;
    running_program& operator=(const running_program&) = delete;

    void say(const std::string& line); // writes a line to its standard input

    // Waits until the program prints the text. Returns false if it exits first or the wait times out.
    [[nodiscard]] bool prints(const std::string& text);
    bool has_printed(const std::string& text); // doesn't wait
    std::string output();
    // Sends the line and returns what follows `start` in the next output line that contains it; empty on a timeout.
    std::string ask(const std::string& line, const std::string& start);

    uint32_t memory_kb() const;
    bool has_thread(const std::string& name) const;
    bool has_loaded(const std::string& library) const; // a part of the file's name
    void signal(int number);
    int wait(); // waits for the exit; returns the status, or the negated signal number

private:
    void read_output();

    pid_t process = 0;
    int input = -1;
    int output_end = -1;
    std::thread reader;
    std::mutex lock;
    std::condition_variable changed;
    std::string text;
    bool is_at_end = false;
};

// A server on unused ports.
class running_server
{
public:
    // `settings` are attributes of its config file and `lists` are child elements.
    explicit running_server(const std::string& settings = "", const std::string& lists = "");

    void start(bool on_terminal = false); // restarts it after stop
    int stop();                           // stops it like an operator would; returns the exit status

    std::string read(const std::string& file) const; // reads a file in the server's folder

    const test_folder folder;
    uint16_t port = 0;
    std::unique_ptr<running_program> program;
};

// An account that can join repeatedly.
struct player_account
{
    player_account(const char* player_name);

    std::unique_ptr<running_program> join(const running_server& server, const std::string& password = "") const;
    std::unique_ptr<running_program> join(uint16_t port, const std::string& password = "") const;
    // Joins and waits until the player is in the world. Fails the test unless there are then `player_count` players.
    std::unique_ptr<running_program> enter(const running_server& server, int player_count,
                                           const std::string& password = "") const;

    const test_folder folder;
    const std::string name;
    uint64_t id;
};

// Returns a config list element that holds one account.
inline std::string id_list(const char* name, uint64_t id)
{
    return "<" + std::string(name) + "><id value=\"" + std::to_string(id) + "\"/></" + name + ">";
}
