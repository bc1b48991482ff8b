// The two queues between the simulation and its presentation. Post to them with post_event from logic_to_game_events.h
// or game_to_logic_events.h.
#pragma once

#include "foundation/threads/locked_queue.h"

template <class payload> inline constexpr int32_t logic_event_id = 0; // specialized by each family's list

// The base class of a family of events. Each kind of event is a plain struct, carried by `of<payload>`.
template <class family> class c_logic_event
{
public:
    template <class payload> struct of;

    virtual ~c_logic_event() = default;

    int32_t get_type() const { return type; }
    template <class payload> bool is() const
    {
        static_assert(logic_event_id<payload> != 0, "the event needs a row in its list");
        return type == logic_event_id<payload>;
    }
    // Returns null if the event is of another kind.
    template <class payload> const payload* get_if() const
    {
        return is<payload>() ? &static_cast<const of<payload>*>(this)->value : nullptr;
    }

protected:
    explicit c_logic_event(int32_t id) : type(id) {}

private:
    int32_t type;
};

template <class family> template <class payload> struct c_logic_event<family>::of final : c_logic_event<family>
{
    static_assert(logic_event_id<payload> != 0, "the event needs a row in its list");
    explicit of(payload&& posted) : c_logic_event(logic_event_id<payload>), value(std::move(posted)) {}

    payload value;
};

using c_event_game_to_logic = c_logic_event<struct game_to_logic_family>;
using c_event_logic_to_game = c_logic_event<struct logic_to_game_family>;

using c_logic_to_game_queue = locked_queue<c_event_logic_to_game>;
using c_game_to_logic_queue = locked_queue<c_event_game_to_logic>;
