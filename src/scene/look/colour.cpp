/*
 * Reads and changes the optional colour record of a node. Readers fall back on one shared default
 * record and never create one. Setters copy what the node shows now, edit the copy and hand it to
 * a command that swaps it in, so a first edit starts from the defaults and the fields not named
 * keep their values.
 */
#include "scene/look/colour.h"

#include "application/value_commands.h"
#include "events/events.h"
#include "scene/undo.h"

namespace {

constexpr DagColourInfo kDefault;

const DagColourInfo& colourOf(const Dag_node* node) {
    return node->colour ? *node->colour : kDefault;
}

// A swap is its own reverse: after it, the other pointer holds the former record, or null if there
// was none, so a second run brings that back. The message goes out once the node has its new
// colour.
void exchangeColour(std::unique_ptr<DagColourInfo>& other, Dag_node* node) {
    node->colour.swap(other);
    MSG_send_dag_colour_modified(node);
    dag_undo_refresh(node);
}
using ColourCommand = qxHearthBase::ExchangeCommand<exchangeColour>;

void change(Dag_node* node, std::unique_ptr<DagColourInfo> colour) {
    qxHearthBase::runCommand<ColourCommand>(node, std::move(colour));
}

template <class Edit>
void modify(Dag_node* node, Edit edit) {
    if (!node) return;
    auto colour = std::make_unique<DagColourInfo>(colourOf(node));
    edit(*colour);
    change(node, std::move(colour));
}

}  // namespace

bool DAG_has_colour(const Dag_node* node) {
    return node && node->colour;
}

void DAG_get_colour_rgba(const Dag_node* node, float* red, float* green, float* blue, float* alpha) {
    if (node) DAG_colour_get_rgba(node->colour.get(), red, green, blue, alpha);
}

// Null gives 0, which is apart from the default that a node without a record gives.
float DAG_get_colour_specularity(const Dag_node* node) {
    return node ? colourOf(node).specularity : 0;
}

float DAG_get_colour_transparency(const Dag_node* node) {
    return node ? colourOf(node).transparency : 0;
}

void DAG_colour_get_rgba(const DagColourInfo* colour, float* red, float* green, float* blue, float* alpha) {
    // Red, green and blue are written together or not at all: if one pointer is missing, alpha
    // isn't written either.
    if (!red || !green || !blue) return;
    const DagColourInfo& c = colour ? *colour : kDefault;
    *red = c.red;
    *green = c.green;
    *blue = c.blue;
    if (alpha) *alpha = c.alpha;
}

float DAG_colour_get_specularity(const DagColourInfo* colour) {
    return colour ? colour->specularity : kDefault.specularity;
}

void DAG_set_colour_rgba(Dag_node* node, float red, float green, float blue, float alpha) {
    modify(node, [=](DagColourInfo& colour) {
        colour.red = red;
        colour.green = green;
        colour.blue = blue;
        colour.alpha = alpha;
    });
}

void DAG_set_colour_specularity(Dag_node* node, float specularity) {
    modify(node, [=](DagColourInfo& colour) { colour.specularity = specularity; });
}

void DAG_set_colour_transparency(Dag_node* node, float transparency) {
    modify(node, [=](DagColourInfo& colour) { colour.transparency = transparency; });
}

void DAG_free_colour(Dag_node* node) {
    // A node without a record is left alone, so that no command is run for nothing.
    if (DAG_has_colour(node)) change(node, nullptr);
}

void DAG_copy_colour(const Dag_node* from, Dag_node* to) {
    if (!DAG_has_colour(from) || !to || from == to) return;
    auto colour = std::make_unique<DagColourInfo>(*from->colour);
    // With an undo group the copy goes in by command, and listeners hear of it; otherwise it is
    // put in directly, with no message and no refresh.
    if (qxHearthBase::undoGetGroup())
        change(to, std::move(colour));
    else
        to->colour = std::move(colour);  // of a copy that nobody knows yet
}
