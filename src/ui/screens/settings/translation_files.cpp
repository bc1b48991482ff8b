#include "ui/screens/settings/translation_files.h"

#include <charconv>

#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "platform/text/built_in_texts.h"
#include "platform/text/localization.h"

bool c_translation::is_complete() const
{
    for (uint32_t id = 0; id < texts.size(); ++id)
        if (texts[id].empty() && !mm_string(built_in_texts[id]).empty())
            return false;
    return true;
}

std::vector<c_translation> load_translations(mm_file_system& files)
{
    constexpr std::string_view extension = ".tsv";
    mm_ring_queue<c_file_directory_entry> entries;
    list_user_directory(files, entries, "", true, false, mm_string("languages").to_wstring());
    std::vector<c_translation> translations;
    for (const c_file_directory_entry& entry : entries)
    {
        const std::string_view path = entry.file_path, file_name = path.substr(path.rfind('/') + 1);
        if (!file_name.ends_with(extension))
            continue;
        mm_buffer bytes;
        if (read_file_to_buffer(entry.file_path.c_str(), bytes))
        {
            log_line("Can't read the translation \"%s\".", entry.file_path.c_str());
            continue;
        }
        c_translation& translation = translations.emplace_back();
        translation.name = mm_string(file_name.substr(0, file_name.size() - extension.size()));
        translation.texts.resize(built_in_texts.size());
        mm_ring_queue<mm_string> lines;
        mm_string(std::string_view(reinterpret_cast<const char*>(bytes.data), bytes.size))
            .remove_chars("\r")
            .split("\n", lines);
        for (const mm_string& line : lines)
        {
            size_t id = built_in_texts.size();
            const char* const end = std::from_chars(line.begin(), line.end(), id).ptr;
            if (id < built_in_texts.size() && *end == '\t')
                translation.texts[id] = mm_string(end + 1).replace_all("\\n", "\n");
        }
    }
    return translations;
}

bool create_translation(mm_file_system& files, const mm_string& name)
{
    const mm_string path = "languages/" + name + ".tsv";
    mm_string text;
    for (uint32_t id = 0; id < built_in_texts.size(); ++id)
        text += mm_string::from_int(static_cast<int32_t>(id), "%d\t") +
                mm_string(built_in_texts[id]).replace_all("\n", "\\n") + "\n";
    return !files.user_file_exists(path) && files.write_user_text_file(path, text);
}

void apply_translation(const c_translation& translation)
{
    for (uint32_t id = 0; id < built_in_texts.size(); ++id)
        get_localization_table().entries[id].translation =
            id < translation.texts.size() ? translation.texts[id] : mm_string();
}
