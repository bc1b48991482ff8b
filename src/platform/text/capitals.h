// Capital letters for titles. mm_string::to_upper changes only ASCII letters.
#pragma once

class mm_string;

// Changes the letters that the interface's fonts have: Latin and Cyrillic ones. Sharp s stays small.
mm_string to_capitals(const mm_string& text);
