// Commands whose inputs are replaced, taken out, turned round and given back, in any order. Afterwards the scene is what a new command
// makes of the inputs that are left, and those that have left are as they were drawn. The scene may have been stored meanwhile, and inputs
// may lie in groups. A kind is a line in a table: see edited_curves.cpp, edited_faces.cpp and edited_bodies.cpp.
#pragma once
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/linear/points.h"
#include "commands/commands.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "with_commands.h"

namespace commands_test {

constexpr int kDrawn = 6;

struct EditedInputs {
    using Nodes = std::span<Dag_node* const>;

    const char* name;
    int number;
    /// Into the scene; each number is another shape. The command gets the first ones, others wait.
    std::function<Dag_node*(int)> draw;
    int count;   ///< that it reads
    int fewest;  ///< it can do with so many
    std::function<std::unique_ptr<BaseCommand>(Nodes)> make;
    bool isTurned = true;  ///< they are turned round as well
    int kept = 0;          ///< so many of the first ones are what it is about: nothing takes their place
    /// The results lie where they would if nothing had ever been turned, also after what was turned has come to the command.
    bool keepsSide = false;
    int firstMoved = 0;         ///< those from here on are moved as well
    bool areInGroups = true;    ///< for some seeds, each in its own
    bool isMirrored = true;     ///< with the group of its inputs
    bool isTurnedWhole = true;  ///< the same
    bool isOnInstances = true;
    bool comesBack = true;  ///< as it was, when its inputs do

    /// For kinds that can do nothing with inputs that don't meet, or keep something of how they lay at first.
    EditedInputs unmoved() && { return std::move(*this).movedFrom(kDrawn); }
    EditedInputs movedFrom(int first) && { return firstMoved = first, std::move(*this); }
    /// For kinds that work in the space of their inputs: another one has slightly other results.
    EditedInputs inWorld() && { return areInGroups = false, std::move(*this); }
    /// For kinds that go by something in the world, as a layer's plane or the side that one looks from, and for those whose fit ends
    /// elsewhere when it starts from another place.
    EditedInputs notMirrored() && { return isMirrored = false, std::move(*this); }
    /// For kinds whose directions and planes are the world's, however the car stands.
    EditedInputs staysInWorld() && { return isTurnedWhole = false, std::move(*this); }
    /// For kinds that have worked something out from their inputs before these are told to lie elsewhere, and for those that change cages
    /// and meshes, which don't tell one appearance from another.
    EditedInputs notOnInstances() && { return isOnInstances = false, std::move(*this); }
    /// For kinds that go on from the shape that their last run has left, wherever that was, and don't look at a mesh that is moved alone.
    EditedInputs notBackAndForth() && { return comesBack = false, std::move(*this); }
    EditedInputs onTheSameSide() && { return keepsSide = true, std::move(*this); }
};

void PrintTo(const EditedInputs& kind, std::ostream* out);  ///< for its failures
/// Alignments that stay off are shown as well, and so are squares that fold, and blends beside their profile.
bool isShownWith(const EditedInputs& kind, int status);

template <class Kind, class Fill>
EditedInputs kind(const char* name, Dag_node* (*draw)(int), int count, int fewest, Fill fill,
                  bool isTurned = true, int kept = 0) {
    return {name,
            Kind::kNumber,
            draw,
            count,
            fewest,
            [=](EditedInputs::Nodes nodes) {
                auto made = std::make_unique<Kind>();
                fill(*made, nodes);
                return made;
            },
            isTurned,
            kept};
}

// All lines
extern const std::span<const EditedInputs> kEditedCurves, kEditedFaces, kEditedBodies;

class EditedInputsOf : public scene_test::Scene, public testing::WithParamInterface<EditedInputs> {
 public:
    static std::string nameOf(const testing::TestParamInfo<EditedInputs>& info);

 protected:
    enum class Runs { AfterEach, AtTheEnd };
    /// Each seed is another story.
    void tryStories(unsigned count, Runs runs);

 private:
    void testStory(unsigned seed, unsigned steps, Runs runs);
};

// ---- What they read

/// A curve, or the edge of a surface where v starts.
MoContact on(Dag_node* node);

inline Dag_node* put(Dag_node* node) {
    DAG_insert_beside(VO_getWorld(), node);
    return node;
}
/// Bent ones beside each other, all from x = 0 to 10.
inline Dag_node* wave(int number) {
    zq_spline* curve = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 3, 0, ZQ_FORM_OPEN, 1);
    for (int i = 0; i < 6; ++i) {
        curve->cv(i)[0] = 2 * i;
        curve->cv(i)[1] = 20 * number + (i % 2 ? 0.5 + 0.2 * number : 0);
    }
    return put(DAG_new_spline_node(curve, "wave"));
}
inline Dag_node* line(const qxLinear::Point& from, const qxLinear::Point& to) {
    zq_spline* curve = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
    std::copy_n(from.data(), 3, curve->cv(0)), std::copy_n(to.data(), 3, curve->cv(1));
    return put(DAG_new_spline_node(curve, "line"));
}
/// The sides of a bent square, then others.
inline Dag_node* square(int number) {
    if (number > 3) return wave(number);
    const qxLinear::Point corners[] = {{0, 0, 0}, {10, 0, 2}, {10, 10, 0}, {0, 10, 3}};
    return line(corners[number], corners[(number + 1) % 4]);
}
inline Dag_node* pipe(int number) {
    const double from[] = {30. * number, 0, 0}, to[] = {30. * number, 0, 9. + number};
    return put(DAG_new_surface_node(zq_srf_cyl(from, to, 3 + number), "pipe"));
}
/// A bent sheet under all of them.
inline Dag_node* sheetBelowWaves(int number) {
    if (number > 0) return wave(number);
    const double corners[][3] = {{-5, -5, -3}, {15, -5, -3}, {-5, 125, -4}};
    zq_surface* sheet = zq_srf_pln(corners[0], corners[1], corners[2]);
    zq_srf_up_mu_mv(sheet, 3, 3);
    sheet->cv(1, 1)[2] -= 3, sheet->cv(2, 2)[2] += 2;
    return put(DAG_new_surface_node(sheet, "sheet"));
}

/// In whatever scene is the current one.
Dag_node* findNamed(const std::string& name);
/// The scene, as a file has it, takes the place of the current one, and has no history. `read`: the one before, if that was read as well.
void readBack(VO_Universe*& read);

}  // namespace commands_test
