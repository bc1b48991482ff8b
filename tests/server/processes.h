// The server and its players as processes of their own, as an operator runs them.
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
    // The first argument is the program, of this build.
    explicit running_program(const std::vector<std::string>& arguments, bool on_terminal = false);
    ~running_program(); // ends it, if need be
    running_program(const running_program&) = delete;
    running_program& operator=(const running_program&) = delete;

    void say(const std::string& line); // to its input

    // True as soon as it has printed the text; false when it ends without, or after a long time.
    [[nodiscard]] bool prints(const std::string& text);
    bool has_printed(const std::string& text); // by now
    std::string output();
    // Says the line, and returns what follows `start` in the next line with it; nothing when there is none in time.
    std::string ask(const std::string& line, const std::string& start);

    uint32_t memory_kb() const;
    bool has_thread(const std::string& name) const;
    void signal(int number);
    int wait(); // for its end. Returns its exit status, or minus the signal that ended it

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

// A server on ports of its own.
class running_server
{
public:
    // `settings` are attributes of its configuration, `lists` the elements in it.
    explicit running_server(const std::string& settings = "", const std::string& lists = "");

    void start(bool on_terminal = false); // again, after a stop
    int stop();                           // as an operator does. Returns the exit status

    std::string read(const std::string& file) const; // of its folder

    const test_folder folder;
    uint16_t port = 0;
    std::unique_ptr<running_program> program;
};

// A person, who can join several times.
struct player_account
{
    player_account(const char* player_name);

    std::unique_ptr<running_program> join(const running_server& server, const std::string& password = "") const;
    std::unique_ptr<running_program> join(uint16_t port, const std::string& password = "") const;
    // Joins, and returns once he is in. The test fails unless he is then one of `player_count`.
    std::unique_ptr<running_program> enter(const running_server& server, int player_count,
                                           const std::string& password = "") const;

    const test_folder folder;
    const std::string name;
    uint64_t id;
};

// One of the lists of a server's configuration, with one account.
inline std::string id_list(const char* name, uint64_t id)
{
    return "<" + std::string(name) + "><id value=\"" + std::to_string(id) + "\"/></" + name + ">";
}
