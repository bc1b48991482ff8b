// Which thread may use the world of this process, for asserts. There is no rule until a session claims its world.
#pragma once

class mm_ticket_mutex;

void claim_world();                            // Only the calling thread may use the world.
void share_world(const mm_ticket_mutex& lock); // Any thread may use it while it holds the lock.
void release_world();                          // Ends the rule.
bool may_use_world();

// The locks that the calling thread holds. mm_ticket_mutex notes them in builds with asserts.
void note_lock(const mm_ticket_mutex& lock);
void note_unlock(const mm_ticket_mutex& lock);
bool is_lock_held(const mm_ticket_mutex& lock);
