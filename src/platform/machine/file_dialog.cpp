#include "platform/machine/file_dialog.h"

bool choose_existing_file(const mm_string& initial_folder, mm_string& out_path)
{
    return false;
}
