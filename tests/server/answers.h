// Polls a headless client until its answer is the expected one.
#pragma once

#include <sstream>

#include "server/processes.h"

inline int question_count = 0;

// Repeats the question until the answer, the line that starts with `words`, is as wanted. Returns false if the client
// exits or the attempts run out.
template <class function>
bool answers(running_program& player, const std::string& question, const std::string& words, function is_wanted)
{
    for (int attempt = 0; attempt < 2000; ++attempt)
    {
        const std::string mark = "mark " + std::to_string(++question_count) + ".";
        player.say(question);
        player.say("say " + mark);
        if (!player.prints(mark))
            return false;
        const std::string output = player.output();
        const size_t start = output.rfind(words);
        if (start != output.npos && is_wanted(std::istringstream(output.substr(start + words.size()))))
            return true;
    }
    return false;
}
