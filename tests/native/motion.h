// A scene in which everything moves: skeletons with their handles, constraints, clusters in one another, and animation.
#pragma once
#include <cmath>
#include <sstream>
#include <string>

#include "animation/channels.h"
#include "animation/clusters/attachments.h"
#include "animation/clusters/frame_links.h"
#include "animation/clusters/moved_shapes.h"
#include "animation/constraints/constraints.h"
#include "animation/controls.h"
#include "animation/data.h"
#include "animation/dynamics.h"
#include "animation/expressions/expressions.h"
#include "animation/frame.h"
#include "animation/motion_path.h"
#include "animation/skeletons/chains.h"
#include "animation/skeletons/joints.h"
#include "events/events.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

// Builds a scene with a bit of every kind of motion and turns scenes into text, so that two of
// them can be compared as strings. showMotion runs the three builders and then sends the waiting
// update. MotionText writes out the kept records and the links between them, MotionChanger moves
// their field values away from what they were, and sceneAt writes where the nodes stand at a
// frame. The functions reach the scene through VO_getWorld(), so the universe that is meant has to
// be the current one before they are called.
inline Dag_node* newNode(const char* name, Dag_node* above = nullptr) {
    Dag_node* node = DAG_new_node(name);
    above ? DAG_insert_below(above, node) : DAG_insert_beside(VO_getWorld(), node);
    return node;
}

// The walk doesn't stop at a match: of several nodes with the same name the last one visited is
// answered, and null when there is none.
inline Dag_node* findNode(const std::string& name) {
    Dag_node* found = nullptr;
    DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
        if (node->name == name) found = node;
    });
    return found;
}

inline Dag_node* newLineNode(const char* name, double height) {
    // Twelve numbers make three points of four values each: with a height of 2 they are (0, 2, 0),
    // (3, 2, 1) and (6, 2, 0), each with 1 as the fourth value. showClusters relies on there being
    // three, as it takes the points 0 to 2.
    const double knots[] = {0, 1, 2}, cvs[] = {0, height, 0, 1, 3, height, 1, 1, 6, height, 0, 1};
    Dag_node* node = DAG_new_spline_node(zq_bs_data(3, 1, 2, 1, knots, cvs), name);
    DAG_insert_beside(VO_getWorld(), node);
    return node;
}

inline std::vector<Dag_node*> newChain(const std::string& name, int count) {
    std::vector<Dag_node*> joints;
    for (int i = 0; i < count; ++i) {
        // The first joint has nothing above it, and joints.back() is not evaluated for it, which
        // an empty vector would not allow. The names count from zero: "leg" gives leg0, leg1 and
        // leg2, each below the one before.
        Dag_node* joint = newNode((name + std::to_string(i)).c_str(), i ? joints.back() : nullptr);
        AN_make_joint(joint);
        DAG_transform_set(joint, {.translation = {1.5, 0, 0}, .rotation = {0, 0, i % 2 ? 30. : -25.}});
        // The rest angle repeats the Z rotation just given to the transform, so the two have to be
        // changed together. Three joints get -25, 30 and -25 degrees.
        AN_get_joint(joint)->rotation.rest[2] = i % 2 ? 30 : -25;
        joints.push_back(joint);
    }
    return joints;
}

/// A leg that follows its foot, a tail on a curve, and a head that looks around.
inline void showSkeletons() {
    const auto leg = newChain("leg", 3), tail = newChain("tail", 3), arm = newChain("arm", 3);
    // The character part is optional and is created here, so that MotionText has one to write for
    // this joint.
    AN_get_joint(leg[1])->character.emplace().relatedName = "knee";
    Dag_node* const way = newLineNode("way", 2);
    IK_handle* const foot = IK_handle_create(leg.front(), leg.back(), IK_SINGLE);
    IK_handle_create(tail.front(), tail.back(), IK_SPLINE, {}, way);
    IK_handle_create(arm.front(), arm.back(), IK_MULTI, {.position = true, .orientation = true});
    Dag_node* const hat = newNode("hat");
    // Two constraints tie the hat to the end of the leg. The next statement adds a second Point
    // constraint, to the curve, so the hat has two targets of the same kind.
    for (const CN_Kind kind : {CN_Kind::Point, CN_Kind::Orientation})
        CN_make_constraint(kind, hat, leg.back())->weight = 1.5;
    CN_make_constraint(CN_Kind::Point, hat, way, 1)->uv[0] = 0.75;
    CN_set_up_axis(CN_make_constraint(CN_Kind::Aim, newNode("head"), foot->node), 2);
}

/// Two that overlap, of which one is in a third.
inline void showClusters() {
    Dag_node* const skin = newLineNode("skin", 0);
    // Looks the spline up again at each call and answers the node of its control vertex i. The
    // capture is by value, so the lambda holds just the pointer to the skin's node.
    const auto cv = [=](int i) { return zq_cv_node(DAG_get_zq_spline(skin), i); };
    Cl_Cluster *inner = CL_new_cluster("inner"), *beside = CL_new_cluster("beside"),
               *outer = CL_new_cluster("outer");
    CL_add_item_to_cluster(inner, ITEM_CURVE_CV, cv(0), 0.5);
    // Vertex 1 is a member of both inner and beside, which is the overlap. Vertex 0 is in inner
    // alone, and vertex 2 joins no cluster: it is linked to the frame of outer further down.
    CL_add_item_to_cluster(inner, ITEM_CURVE_CV, cv(1));
    CL_add_item_to_cluster(beside, ITEM_CURVE_CV, cv(1), 0.25);
    // The member is the cluster's own node, not a vertex: this is how one cluster comes to lie in
    // another.
    CL_add_item_to_cluster(outer, ITEM_NODE, inner->node);
    DAG_transform_set(inner->node, {.translation = {0, 1, 0}});
    MSG_send_dag_modified(inner->node);
    CL_set_scales_joint(beside, true);
    DF_Attachment* const attachment = DF_new_attachment();
    DF_add_joint_cluster(attachment, {.cluster = inner});
    DF_add_bulge(attachment, beside, inner);
    DF_link_frames({ITEM_CURVE_CV, cv(2)}, {ITEM_NODE, outer->node});

    // The animated item is the membership of vertex 0 in inner, not the vertex itself. Its
    // percentage starts at the 0.5 it was added with and reaches 1 at time 10.
    Cl_Cluster_node* const member = CL_find_member(inner, ITEM_CURVE_CV, cv(0));
    Aa_channel_link(Aa_channel_create({ITEM_CLUSTER_PERCENTAGE, member}, 0),
                    AN_create_two_key_action(0, 0.5, 10, 1));
    Aa_channel_link(Aa_channel_create({ITEM_NODE, outer->node}, 2), AN_create_two_key_action(0, 0, 10, 3));
    Aa_channel_link(Aa_channel_create({ITEM_CURVE_CV, cv(2)}, 1), AN_create_two_key_action(0, 0, 10, 2));
}

/// By keys that are bent in time, along a path, and by an expression.
inline void showAnimation() {
    Dag_node *const wheel = newNode("wheel"), *const car = newNode("car");
    Aa_Channel* const turn = Aa_channel_create({ITEM_NODE, wheel}, 3);
    Aa_channel_link(turn, AN_create_two_key_action(0, 0, 10, 90));
    // The warp runs from 10 down to 0 while time goes from 0 to 10, so the turn is played
    // backwards: at frame 0 the action is asked for time 10 and gives 90, at frame 10 it is asked
    // for time 0 and gives 0.
    Aa_channel_apply_warp(turn, AN_create_two_key_action(0, 10, 10, 0));
    Aa_Action* const action = Aa_channel_first_action(turn);
    action->comment = "round";
    action->before = AA_LINEAR, action->after = AA_CYCLE;
    // Keys are held as handles, and Aa_keyframe_edit answers the record that may be changed. Index
    // 1 is the later of the two keys made above.
    Aa_Keyframe& key = *Aa_keyframe_edit(Aa_param_curve(action)->keys[1]);
    key.setIn(-2, 1);
    key.flags |= AA_KEYFRAME_ANCHOR;
    Aa_channel_link(Aa_channel_create({ITEM_NODE, car}, 0), Aa_motion_path_create(newLineNode("road", 4)), 1);
    // Ties the car to another node by name, so the wheel has to keep its name. With X_Rotate at 90
    // in frame 0 the result is 90 * 2 + 0 = 180.
    AX_channel_set_expression_string(Aa_channel_create({ITEM_NODE, car}, 1), "wheel:X_Rotate * 2 + frame");
    AI_Parm_ctrl* const control = AI_parm_ctrl_make_own({ITEM_NODE, car});
    control->toggleAll();
    control->timeLevels[1] = 7;
    DAG_add_hanger(car, HL_PARAM_RANGE, -1, new AX_ParmRanges{{2, -1, 1.5}});
    DAG_add_hanger(car, HL_DYNAMICS, DY_OBJECT_DATA, new DY_ObjectData{{1, 2, 3, 4}});
    // MotionText passes this hanger over, since it writes dynamics hangers with the index
    // DY_OBJECT_DATA and no others.
    DAG_add_hanger(car, HL_DYNAMICS, DY_FIELD, new DY_Thing);  // of the session
}

inline void showMotion() {
    showSkeletons();
    showClusters();
    showAnimation();
    // Sent once, after the three parts stand, so that the messages they caused are dealt with
    // before a caller looks at the scene.
    MSG_send_update();
}

/// Gives every field of a record that files know another value within its range.
struct MotionChanger {
    // Called by qx::walkFields for a field, with whatever describes it in abouts. Fields marked as
    // handled by hand are dropped at compile time, so change need not compile for their types.
    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& value, const Abouts&... abouts) {
        if constexpr (!qx::isByHand<Abouts...>) change(value, qx::Field(name, abouts...));
    }

 private:
    template <class T>
    void change(T& value, const qx::Field& about) {
        // bool has to be asked for first, because it counts as arithmetic too: true + 1 cast back
        // to bool would still be true, and nothing would have changed.
        if constexpr (std::is_same_v<T, bool>) {
            value = !value;
        } else if constexpr (std::is_same_v<T, std::string>) {
            value += "text";
        } else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
            const auto now = static_cast<double>(value);
            // An eighth has an exact binary form, so it adds no rounding of its own to ordinary
            // values. Whole numbers and enumerations need a full step, or the cast would cut the
            // change off again.
            const double step = std::is_floating_point_v<T> ? 0.125 : 1;
            // Steps up unless that would pass the field's upper limit, and down otherwise: with a
            // limit of 3, a 2 becomes 3 and a 3 becomes 2. The lower limit is not looked at, so a
            // range has to be at least one step wide.
            value = static_cast<T>(now + step <= about.most ? now + step : now - step);
        } else if constexpr (qx::Described<T>) {
            // Comes back to operator() for the inner fields, so that their own ranges and marks
            // count and not those of the outer field.
            qx::walkFields(*this, value);
        } else {
            // Whatever is left is taken for a container. Its elements share the range of the
            // field, and an empty one stays as it is.
            for (auto& each : value) change(each, about);
        }
    }
};

/// All that files keep of the motion of the current scene, in words.
class MotionText {
 public:
    MotionText() {
        // Seventeen significant digits tell any two different doubles apart, so a value that lost
        // its last bit shows in the text.
        m_text.precision(17);
        // Instances share what is below them, so a group is written once however often it is
        // instanced. The text follows the order of the walk and of the lists below: the same
        // records in another order give another text.
        for (DagEachNodeOnceWalker walker(VO_getWorld(), true); walker.notAtEnd(); walker.nextSkipInstances())
            addNode(walker.current());
        for (const Cl_Cluster* each = CL_first_cluster(); each; each = CL_next_cluster(each)) add(*each);
        if (VO_getDeformAttachments())
            for (const auto& each : VO_getDeformAttachments()->all()) add(*each);
        for (Aa_Action* each = Aa_first_action(); each; each = each->next) add(*each);
        for (Aa_Channel* each = Aa_first_channel(); each; each = Aa_next_channel(each)) add(*each);
    }
    std::string get() const { return m_text.str(); }

    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& value, const Abouts&... abouts) {
        // The first test is made at compile time and spares printValue the types that are handled
        // by hand. The second depends on the field's description and leaves out what files don't
        // store.
        if constexpr (!qx::isByHand<Abouts...>)
            if (qx::Field(name, abouts...).stored) add(name, value);
    }

 private:
    // Links may be null, as with a handle that has no curve, and are written as a word so that a
    // lost link changes the text.
    static const char* nameOf(const Dag_node* node) { return node ? DAG_get_name(node) : "nothing"; }

    template <class T>
    void add(const char* name, T& value) {
        m_text << ' ' << name;
        if constexpr (qx::Described<T>) {
            qx::walkFields(*this, value);
        } else {
            std::string shown;
            qx::field_detail::printValue(shown, value);
            m_text << ' ' << shown;
        }
    }
    template <class Record>
    void addFields(const Record& record) {
        // The walk hands out fields as T&, the form MotionChanger needs for writing. Casting const
        // away is fine as long as operator() and add here go on only reading.
        qx::walkFields(*this, const_cast<Record&>(record));
    }

    void addNode(const Dag_node* node) {
        m_text << "\nnode " << nameOf(node);
        if (const AN_Joint* joint = AN_get_joint(node)) {
            addFields(*joint);
            if (joint->character) addFields(*joint->character);
        }
        for (const IK_handle* handle : IK_handles_at(node)) m_text << " for " << nameOf(handle->node);
        if (const IK_handle* handle = DAG_get_ik_handle(node)) {
            m_text << " from " << nameOf(handle->root) << " to " << nameOf(handle->end_effector) << " on "
                   << nameOf(handle->curve) << " kind " << handle->kind;
            addFields(*handle);
        }
        for (const MO_constraint_s* each : CN_node_constraints(node)) {
            m_text << ' ' << CN_constraint_name(each) << " to " << nameOf(each->destination) << " at "
                   << each->parameters;
            addFields(*each);
        }
        // The same constraints seen from their target. Both directions are written, so a link that
        // was restored on one side only shows up.
        for (const MO_constraint_s* each : CN_constraints_towards(node))
            m_text << " holds " << nameOf(each->source);
        if (const Cl_Shape* shape = CL_get_shape(node)) addShape(*shape);
        if (const AI_Parm_ctrl* control = AI_parm_ctrl_own({ITEM_NODE, const_cast<Dag_node*>(node)}))
            m_text << " counts " << control->countOn() << ' ' << control->timeLevels[1];
        if (const Hanger* ranges = DAG_find_hanger(node, HL_PARAM_RANGE))
            for (const AX_ParmRange& each : *static_cast<const AX_ParmRanges*>(ranges->data)) addFields(each);
        // Goes through the list by hand to compare both type and index: the cast is right for
        // DY_OBJECT_DATA alone, as hangers of the same type carry other data, such as DY_FIELD.
        for (const Hanger* each = node->hangers; each; each = each->next)
            if (each->type == HL_DYNAMICS && each->index == DY_OBJECT_DATA)
                addFields(*static_cast<const DY_ObjectData*>(each->data));
    }
    void addShape(const Cl_Shape& shape) {
        for (const Cl_Pre_tm& frame : shape.frames) {
            if (!frame.vertices) continue;
            m_text << " moved by " << nameOf(frame.cluster->node);
            // Four rows of three: i = 7 reads matrix[2][1]. The fourth column is not written.
            for (int i = 0; i < 12; ++i) m_text << ' ' << frame.matrix[i / 3][i % 3];
        }
        CL_for_each_vertex(shape.node, [&](int kind, const void* vertex) {
            // Comes before the early return, so an unmoved vertex still takes a line and the lines
            // keep counting the vertices.
            m_text << '\n';
            const Cl_Percent* percent = CL_get_percent(kind, vertex);
            if (!percent || !percent->isMoved()) return;
            for (const double each : percent->unmoved) m_text << ' ' << each;
            for (const double each : percent->placed) m_text << ' ' << each;
            for (const Cl_Share& share : percent->mix->shares)
                if (share.acts) m_text << ' ' << nameOf(share.cluster->node) << ' ' << share.percentage;
        });
    }
    void add(const Cl_Cluster& cluster) {
        m_text << "\ncluster " << nameOf(cluster.node);
        addFields(cluster);
        for (const Cl_Cluster_node* each = cluster.members; each; each = each->next)
            m_text << ' ' << AI_get_name({each->kind, each->item});
        for (const DF_Frame& each : DF_linked_frames({ITEM_NODE, cluster.node}))
            m_text << " linked " << AI_get_name({each.kind, each.item});
    }
    void add(const DF_Attachment& attachment) {
        for (const DF_JointCluster& joint : attachment.joints) {
            m_text << "\nskin " << nameOf(joint.cluster->node) << ' ' << joint.triples[3][1] << ' '
                   << joint.matrix[1][1];
            for (const Cl_Cluster* bulge : joint.bulges) m_text << ' ' << nameOf(bulge->node);
        }
    }
    void add(Aa_Action& action) {
        m_text << "\naction " << action.name << ' ' << action.comment << ' ' << action.before << ' '
               << action.after << ' ' << action.channels.size();
        if (const Aa_MotionPath* path = Aa_motion_path(&action)) m_text << " along " << nameOf(path->curve());
        if (const Aa_ParamCurve* curve = Aa_param_curve(&action))
            for (const uint32_t key : curve->keys.keys()) {
                const Aa_Keyframe& at = *Aa_keyframe_record(key);
                // Which keys are picked is no part of the motion, so those bits are masked out.
                // The other flags, such as the anchor set in showAnimation, stay in.
                m_text << " | " << at.time << ' ' << at.value << ' ' << at.in[0] << ' ' << at.in[1] << ' '
                       << at.out[0] << ' ' << at.out[1] << ' ' << (at.flags & ~AA_KEYFRAME_PICKED_BITS);
            }
    }
    void add(const Aa_Channel& channel) {
        m_text << "\nchannel " << Aa_channel_name(&channel) << ' ' << AX_channel_expression_string(&channel);
        for (const Aa_Applied& each : channel.applied) m_text << ' ' << each.action->name << each.component;
    }

    std::ostringstream m_text;
};

/// Where all stands at a frame.
inline std::string sceneAt(float frame) {
    // This moves the current scene to the frame and leaves it there, so a later call starts from
    // that state.
    AN_view_frame(frame);
    std::ostringstream text;
    text.precision(9);
    for (DagEachNodeOnceWalker walker(VO_getWorld(), true); walker.notAtEnd(); walker.nextSkipInstances()) {
        const DagTransform transform = DAG_transform_get(walker.current());
        text << '\n' << (walker.current()->name.empty() ? "world" : walker.current()->name);
        // Rounding to a millionth hides the noise of the calculation. Adding 0.0 turns a negative
        // zero into a plain one: -2e-7 rounds to -0, which would print as "-0" and differ from
        // "0".
        for (const double each : transform.translation) text << ' ' << std::round(each * 1e6) / 1e6 + 0.0;
        for (const double each : transform.rotation) text << ' ' << std::round(each * 1e6) / 1e6 + 0.0;
        if (const zq_spline* spline = DAG_get_zq_spline(walker.current()))
            for (const double each : spline->cvs) text << ' ' << std::round(each * 1e6) / 1e6 + 0.0;
    }
    return text.str();
}
