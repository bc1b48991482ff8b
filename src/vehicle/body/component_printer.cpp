#include "vehicle/body/component_printer.h"

mm_archive& c_component_printer::begin_component(mm_archive& parent)
{
    constexpr uint32_t components_per_tree = 64;
    if (!is_in_run)
        parent.child_node(parent.node(), run_element);
    is_in_run = true;
    if (tree_size == components_per_tree)
        print_tree();
    if (!tree)
        tree = std::make_unique<mm_archive>(e_archive_format::xml, true);
    ++tree_size;
    return *tree;
}

void c_component_printer::end_run()
{
    if (!is_in_run)
        return;
    print_tree();
    run_ends.push_back(pieces.size());
    is_in_run = false;
}

void c_component_printer::print_tree()
{
    tree->get_output_text(pieces.emplace_back(), false);
    tree.reset();
    tree_size = 0;
}

void c_component_printer::append_run(uint32_t index, mm_string& out) const
{
    constexpr std::string_view declaration_end = "?>";
    for (size_t i = index == 0 ? 0 : run_ends[index - 1]; i < run_ends[index]; ++i)
    {
        const std::string_view text = pieces[i].view();
        out.append(text.substr(text.find(declaration_end) + declaration_end.size()));
    }
}
