// The texts of all errors by their numbers. A class has a block of a thousand, and each place where one of its
// operations can fail has a number of its own.
#include "api/core/error_texts.h"

#include <algorithm>
#include <iterator>

namespace {

// One row of the table: a run of consecutive error numbers that share one text, with both ends
// included. Runs keep the table short, since 47071 to 47078 take one row instead of eight.
// errorText finds a row by binary search, so rows must stand in ascending order and their runs
// must not overlap. Gaps between runs are allowed and mean that those numbers have no text. A new
// number therefore goes at its sorted place inside the block of its class, not at the end of the
// table.
struct Row {
    // Handles the usual case of a text that belongs to a single number, by passing that number on
    // as both ends of the run. {4004, "..."} becomes first 4004 and last 4004, so the lookup needs
    // no special case for single numbers. Neither constructor is explicit, because the braced rows
    // of kRows are converted to Row implicitly and would not compile otherwise. Both are constexpr
    // so that the whole table can be a compile-time constant and be checked by static_assert.
    constexpr Row(int number, const char* t) : Row(number, number, t) {}
    // Takes both ends of the run as inclusive numbers: {5003, 5007, kLostObject} covers 5003,
    // 5004, 5005, 5006 and 5007. The lower number has to come first. A row with its ends swapped
    // would match nothing, because a number would have to be at least first and at most last at
    // once. When a number inside a run needs a text of its own, split the run into the part before
    // it, a row for the number itself and the part after it.
    constexpr Row(int from, int to, const char* t) : first(from), last(to), text(t) {}
    // Both ends belong to the run, and first equals last for a single number. The two fields serve
    // different steps: last is the key of the binary search in errorText, while first decides
    // afterwards whether the row found really covers the number, and it is also what the
    // static_assert below the table compares. As long as first is not above last in each row and
    // runs do not overlap, ascending order by first gives ascending order by last too, which the
    // search depends on.
    int first, last;
    // Points at a string literal or at one of the shared constants below, which live as long as
    // the program, so the row owns nothing and frees nothing. errorText hands this very pointer to
    // its caller. A text built at run time must not be put here, since the table is constexpr and
    // callers may keep the pointer for any length of time.
    const char* text;
};

// Shared by the many rows, in nearly all class blocks, that report a lost internal object, so a
// change of wording here reaches all of them at once. It often covers whole runs, such as 35000 to
// 35007. Rows that name the kind of object, such as 5029 for a surface or 5034 for a curve, spell
// out their own text and do not follow a change made here. The number still tells the failing
// places apart where the text is the same.
constexpr const char* kLostObject = "Error: internal reference to vorel object is invalid.";
// Used for the general number 100 and again in the class blocks, where it often alternates with
// kLostObject: 17006 gives this text and 17007 the other, then 17008 and 17009 repeat the pair.
// The order within a pair is not tied to odd or even numbers, as 2003 and 2004 show, so look at
// the row and don't derive the text from the number. Some rows carry a wording of their own, among
// them 2000, 27010 and 49000, and keep it when this constant is edited.
constexpr const char* kInvalidWrapperText = "Error: api wrapper is invalid.";

// clang-format off
constexpr Row kRows[] = {
    // Everywhere
    {0, "No overloaded error."},
    {1, "Error: VoStatusHandler encountered an internal error."},
    {100, kInvalidWrapperText},
    {101, kLostObject},
    {102, "Error: VoUniverse::initialize() has to be called before anything else."},

    // VoAnimatable
    {1000, kInvalidWrapperText},
    {1001, kLostObject},
    {1002, kInvalidWrapperText},
    {1003, 1005, kLostObject},

    // VoAnnotationLocator
    {2000, "Error: point locator api wrapper is invalid."},
    {2001, "Error: string parameter is null."},
    {2002, kLostObject},
    {2003, kInvalidWrapperText},
    {2004, kLostObject},
    {2005, kInvalidWrapperText},
    {2006, kLostObject},
    {2007, kInvalidWrapperText},
    {2008, kLostObject},
    {2009, kInvalidWrapperText},
    {2010, kLostObject},

    // VoAreaLight
    {3000, kLostObject},
    {3001, "Error: internal failure trying to get light transformation matrix."},

    // VoBlendCurve
    {4000, kLostObject},
    {4001, "Error: internal failure while attempting to delete blend curve."},
    {4002, "Error: api wrapper valid, cannot re-create."},
    {4003, kLostObject},
    {4004, "Error: bad curve knot spacing."},
    {4005, "Error: api wrapper valid, cannot re-create."},
    {4006, "Error: internal allocation of blend curve failed."},
    {4007, "Error: bad curve knot spacing."},
    {4008, "Error: internal allocation of blend points failed."},
    {4009, "Error: blend curve has no parent node."},
    {4010, kLostObject},
    {4011, "Error: bad curve knot spacing."},
    {4012, kLostObject},
    {4013, "Error: blend curve has no blend points."},
    {4014, "Error: could not find blend curve at index specified."},
    {4015, kLostObject},
    {4016, "Error: blend curve has no blend points."},
    {4017, "Error: number of blend points requested is more than there actual is."},
    {4018, 4019, kLostObject},
    {4020, "Error: blend curve has no blend points."},
    {4021, kLostObject},
    {4022, "Error: internal allocation of blend point failed."},
    {4023, kLostObject},
    {4024, "Error: internal allocation of blend point failed."},
    {4025, kLostObject},
    {4026, "Error: no next blend curve."},
    {4027, kLostObject},
    {4028, "Error: no previous blend curve."},

    // VoBlendPoint
    {5000, 5001, kLostObject},
    {5002, "Error: internal failure while attempting to delete blendpoint."},
    {5003, 5007, kLostObject},
    {5008, "Error: tangent components are all zero."},
    {5009, "Error: specifying tangent not allowed for this type of blend point."},
    {5010, kLostObject},
    {5011, "Error: bad point constraint continuity."},
    {5012, kLostObject},
    {5013, "Error: bad point interpolation direction."},
    {5014, kLostObject},
    {5015, "Error: bad point interpolation direction."},
    {5016, kInvalidWrapperText},
    {5017, kLostObject},
    {5018, "Error: bad point direction type."},
    {5019, kLostObject},
    {5020, "Error: bad point direction type."},
    {5021, kInvalidWrapperText},
    {5022, kLostObject},
    {5023, "Error: bad point curvature type."},
    {5024, kLostObject},
    {5025, "Error: bad point curvature type."},
    {5026, 5027, kLostObject},
    {5028, "Error: failed to disassociate point's previous constraint."},
    {5029, "Error: internal reference to vorel surface object is invalid."},
    {5030, "Error: internal u,v evaluation of surface failed."},
    {5031, 5032, kLostObject},
    {5033, "Error: failed to disassociate point's previous constraint."},
    {5034, "Error: internal reference to vorel curve object is invalid."},
    {5035, "Error: attempting to reattach blend point to its blend curve."},
    {5036, "Error: internal t evaluation of curve failed."},
    {5037, 5038, kLostObject},
    {5039, "Error: failed to disassociate point's previous constraint."},
    {5040, "Error: internal reference to vorel curve on surface object is invalid."},
    {5041, 5042, kLostObject},
    {5043, "Error: internal allocation of memory failed."},
    {5044, "Error: internal failure evaluate curve on surface position."},
    {5045, "Error: internal reference to surface uv's are out of range."},
    {5046, "Error: internal uv evaluation of surface failed."},
    {5047, kLostObject},
    {5048, "Error: could not find object that point is attached to."},
    {5049, kLostObject},
    {5050, "Error: point is already a master."},
    {5051, "Error: internal failure making point a master."},
    {5052, kLostObject},
    {5053, "Error: no next blend point."},
    {5054, kLostObject},
    {5055, "Error: no previous blend point."},

    // VoCategory
    {6000, "Error: layers are not enabled."},
    {6001, "Error: internal failure while deleting a category member."},
    {6002, "Error: count not within layer range."},
    {6003, "Error: actual number of members less than number of members requested."},

    // VoChannel
    {7000, "Error: channel requested was not valid."},
    {7001, 7002, "Error: internal failure creating channel."},
    {7003, "Error: channel requested was not valid."},
    {7004, "Error: internal failure creating channel."},

    // Texts of character snippets
    {8000, "Error: VoCharSnippetStringInfo kLastStored is an invalid argument."},
    {8001, "Error: VoCharSnippetStringInfo kNodeNumber is an invalid argument."},
    {8002, "Error: unknown VoCharSnippetStringInfo parameter. "},

    // VoCloud
    {9000, "Error: api wrapper valid, cannot re-create."},
    {9001, 9002, "Error: internal allocation of cloud failed."},
    {9003, kLostObject},
    {9004, "Error: internal failure setting cloud name."},
    {9005, kLostObject},
    {9006, "Error: internal failure when attempting to access cloud transform."},
    {9007, kLostObject},
    {9008, "Error: internal failure when attempting to access cloud transform."},
    {9009, kLostObject},
    {9010, "Error: internal failure when attempting to get cloud transform."},
    {9011, kLostObject},
    {9012, "Error: internal failure when attempting to access bounding box"},
    {9013, kLostObject},
    {9014, "Error: internal failure when attempting to subset cloud."},
    {9015, kLostObject},
    {9016, "Error: this cloud type cannot be tesselated."},
    {9017, "Error: internal allocation of cloud point array failed."},
    {9018, "Error: tesselation failed to create polyset."},
    {9019, 9020, kLostObject},
    {9021, "Error: internal failure merging clouds together."},
    {9022, 9026, kLostObject},
    {9027, "Error: can only add points to an empty cloud."},
    {9028, 9029, kLostObject},
    {9030, "Error: no next cloud."},

    // VoCluster
    {10000, 10001, "Error: no next cluster."},
    {10002, 10003, "Error: no prev cluster."},
    {10004, "Error: could not make type multi-cluster."},
    {10005, "Error: could not make type exclusive cluster."},

    // VoClusterable
    {11000, kLostObject},
    {11001, "Error: no next clusterable."},
    {11002, kLostObject},
    {11003, "Error: no previous clusterable."},

    // VoCommand
    {12000, "Error: current command list is null"},
    {12001, "Error: name does not match to any item in our command list."},

    // VoConstraint
    {13000, "Error: api wrappers for src or dest node are invalid."},
    {13001, "Error: src and dest nodes are the same."},
    {13002, "Error: api wrappers for src or dest node are invalid."},
    {13003, "Error: src and dest nodes are the same."},
    {13004, "Error: constraint type of dst is not valid."},

    // VoCurve
    {14000, "Error: parameter knotVector is null."},
    {14001, "Error: knotVector is not non-decreasing."},
    {14002, "Error: distances that delimit first and last spans are not vacuous."},
    {14003, "Error: api wrapper type is kFaceType and form is kOpen."},
    {14004, "Error: either parameter knotVector is null or parameter controlPoint is null."},
    {14005, "Error: the number of spans is <= 0."},
    {14006, "Error: the number of knots is not equal to the number of spans plus 1."},
    {14007, "Error: the knot vector is not non-decreasing."},
    {14008, "Error: distances that delimit first and last spans are not vacuous."},
    {14009, "Error: closed curve and first and last CVs are not the same."},
    {14010, "Error: periodic curve and the number of spans are < 3."},
    {14011, "Error: periodic curve and the degreee > number of spans."},
    {14012, "Error: internal failure accessing curve form."},
    {14013, "Error: rational component of curve should be greater than 0."},
    {14014, "Error: bad multiplicity value(must be between 1 and 3)."},
    {14015, "Error: api wrapper type is kFaceType and form is kOpen."},
    {14016, "Error: either parameter knotVector is null or parameter controlPoint is null."},
    {14017, "Error: number of spans = (numControlPts - deg) is less than or equal to zero."},
    {14018, "Error: the knot vector is not non-decreasing."},
    {14019, "Error: the knot values bounding the first and last span are different."},
    {14020, "Error: T[i+1] - T[i] != T[i+n+1] - T[i+n] where n is the number of spans and i = 0..2 * degree - 1 and T is the knot vector."},
    {14021, "Error: internal failure accessing curve form."},
    {14022, "Error: closed curve and first and last CVs are not the same."},
    {14023, "Error: periodic curve and the number of spans < 3."},
    {14024, "Error: periodic curve and the degree > number of spans."},
    {14025, "Error: periodic curve and first and last degree CVs are not the same."},
    {14026, "Error: internal failure accessing curve form."},
    {14027, "Error: rational component of curve should be greater than 0."},
    {14028, "Error: api wrapper type is kFaceType and circle parameter is false."},
    {14029, "Error: parameter start is null or parameter end is null or parameter other is null."},
    {14030, "Error: parameter start is null or parameter end is null."},
    {14031, "Error: internal error creating conic."},
    {14032, "Error: api wrapper type is kFaceType."},
    {14033, 14034, "Error: internal error creating parabola."},
    {14035, "Error: api wrapper type is kFaceType."},
    {14036, "Error: internal error creating ellipse."},
    {14037, "Error: api wrapper type is kFaceType."},
    {14038, "Error: internal error creating hyperbola."},
    {14039, 14041, kLostObject},
    {14042, "Error: internal failure converting to non periodic.."},
    {14043, kLostObject},
    {14044, "Error: internal failure inserting edit point."},
    {14045, "Error: parameter pos is null."},
    {14046, "Error: parameter type not kCV or kEditPoint."},
    {14047, 14048, kLostObject},
    {14049, "Error: number of spans < 1."},
    {14050, "Error: number of CVs < 4."},
    {14051, kLostObject},
    {14052, "Error: number of spans < 1."},
    {14053, kLostObject},
    {14054, "Error: internal failure incrementing degree."},
    {14055, "Error: number of spans < 1."},
    {14056, 14057, kLostObject},
    {14058, "Error: internal failure trimming curve."},

    // VoCurveAttributes
    {15000, "Error: internal failure retrieving the unaffected position of a cv."},
    {15001, "Error: internal failure retrieving the multiplicity of a cv."},
    {15002, 15003, kLostObject},

    // VoCurveCV
    {16000, kLostObject},
    {16001, "Error: no  next curve cv."},
    {16002, kLostObject},
    {16003, "Error: cannot set multiplicity at the end of an open curve."},

    // VoCurvePoint
    {17000, kInvalidWrapperText},
    {17001, kLostObject},
    {17002, kInvalidWrapperText},
    {17003, kLostObject},
    {17004, kInvalidWrapperText},
    {17005, kLostObject},
    {17006, kInvalidWrapperText},
    {17007, kLostObject},
    {17008, kInvalidWrapperText},
    {17009, kLostObject},
    {17010, kInvalidWrapperText},
    {17011, kLostObject},
    {17012, kInvalidWrapperText},
    {17013, kLostObject},
    {17014, kInvalidWrapperText},
    {17015, kLostObject},

    // VoCurveOnSurface
    {18000, "Error: either parameter knotVector is null or parameter controlPoint is null."},
    {18001, "Error: number of spans( number of controls points - deg ) is <= 0."},
    {18002, "Error: number of knots not equal to number of spans plus 1."},
    {18003, "Error: knot vector is not a non-decreasing sequence."},
    {18004, "Error: found a non-zero Z component in the control point array."},
    {18005, "Error: distances that delimit the first and last spans are zero. "
            "knotVector[1] - knotVector[0] <= small tolerance and "
            "knotVector[numKnots-1] - knotVector[numKnots-2] <= small tolerance."},
    {18006, "Error: requesting closed curve but first and last CVs are not the same."},
    {18007, "Error: requesting a periodic curve and either the number of spans is less than 3 "
            "or the degree is greater than the number of spans."},
    {18008, "Error: requesting a periodic curve and first and last degree number of CVs are not equivalent."},
    {18009, "Error: internal failure create curve on surface."},
    {18010, "Error: rational component of curve CV must be greater than 0."},
    {18011, "Error: knot multiplicity exceeds the degree of the curve."},
    {18012, 18015, kLostObject},
    {18016, 18018, "Error: non decreasing knot value."},
    {18019, "Error: first and last spans are vacuous."},
    {18020, kLostObject},
    {18021, "Error: non decreasing knot value."},
    {18022, "Error: knot multiplicity exceeds the degree of the curve."},
    {18023, "Error: non decreasing knot value."},
    {18024, 18026, "Error: knot multiplicity exceeds the degree of the curve."},
    {18027, kLostObject},
    {18028, "Error: parameter index < 0 or not in range."},
    {18029, "Error: parameter point is null."},
    {18030, kLostObject},
    {18031, "Error: cannot set since curve on surface point is in trim."},
    {18032, kLostObject},
    {18033, 18035, "Error: internal failure converting curve to worldspace copy."},
    {18036, kLostObject},
    {18037, 18038, "Error: internal failure converting curve to unaffected 3D copy."},
    {18039, "Error:internal failure converting curve to unaffected 3D copy."},
    {18040, kLostObject},
    {18041, 18043, "Error: internal failure converting to affected 3D copy."},
    {18044, kLostObject},
    {18045, "Error: no next curve on surface."},
    {18046, kLostObject},
    {18047, "Error: no previous curve on surface."},
    {18048, 18050, kLostObject},
    {18051, "Error: internal failure while attempting to insert curve on surface edit point."},

    // VoCurveOnSurfacePoint
    {19000, kInvalidWrapperText},
    {19001, kLostObject},

    // VoDagNode
    {20000, "Error: internal failure attempting to delete dag node."},
    {20001, "Error: cannot delete hidden dag types."},
    {20002, "Error: bounding box display mode is not set."},
    {20003, "Error: cluster without any items has no bounding box."},
    {20004, kLostObject},
    {20005, "Error: attempting to display bounding box of an invisible object."},
    {20006, "Error: internal failure attempting to set quick wire display."},
    {20007, "Error: internal failure setting dag node display type."},
    {20008, "Error: node is in middle of a single chain or spline handle and is constrained."},
    {20009, "Error: internal failure turning node into a joint."},
    {20010, kLostObject},
    {20011, "Error: internal failure creating symmetric geometry."},
    {20012, "Error: dag node's layer is not symmetric."},
    {20013, "Error: blind data array size < 1."},
    {20014, "Error: blind data array pointer is null."},

    // VoDeviationLocator
    {21000, 21001, "Error: internal failure creating vorel objects."},
    {21002, "Error: internal failure creating deviation locator."},
    {21003, 21004, kLostObject},
    {21005, "Error: object 1 not attached to a curve on surface or curve."},
    {21006, "Error: object 2 not attached to a curve on surface or curve."},
    {21007, "Error: either object 1 or 2 not attached to another object."},

    // VoDirectionLight
    {22000, kLostObject},
    {22001, "Error: internal failure trying to get light transformation matrix."},

    // VoDistanceLocator
    {23000, kInvalidWrapperText},
    {23001, kLostObject},

    // VoEnvironment
    {24000, "Error: result parameter is null."},
    {24001, "Error: shading field is invalid."},
    {24002, kLostObject},
    {24003, "Error: no next shader."},
    {24004, kLostObject},

    // VoFace
    {25000, kLostObject},
    {25001, "Error: no next face."},
    {25002, kLostObject},
    {25003, "Error: render information is only on the first face."},
    {25004, kLostObject},
    {25005, "Error: render information can only be set on the first face."},
    {25006, kLostObject},
    {25007, "Error: internal failure accessing the face normal."},

    // VoFaceNode
    {26000, 26002, kLostObject},
    {26003, "Error: cannot remove the only face."},

    // VoIKHandle
    {27000, "Error: either parameter root or parameter end are invalid api wrappers"},
    {27001, "Error: internal failure finding goal type."},
    {27002, "Error: either parameter root, parameter end or parameter curve are invalid api wrappers."},
    {27003, "Error: parameter rHandle is null."},
    {27004, kInvalidWrapperText},
    {27005, "Error: not a single chain IK handle."},
    {27006, "Error: cannot set goal type on single chain IK handles."},
    {27007, "Error: internal failure setting new goal type."},
    {27008, "Error: not a single chain IK handle."},
    {27009, "Error: internal failure setting rotation order."},
    {27010, "Error: invalid api wrapper."},
    {27011, "Error: not a single chain IK handle."},
    {27012, kInvalidWrapperText},
    {27013, "Error: not a single chain IK handle."},
    {27014, kLostObject},
    {27015, "Error: not a spline handle."},
    {27016, "Error: internal failure setting position type."},
    {27017, "Error: not a spline handle."},
    {27018, "Error: internal failure setting twist type."},

    // Image planes
    {28000, "Error: internal reference to vorel camera object is invalid."},
    {28001, kLostObject},
    {28002, "Error: internal reference to vorel image plane file mask type is invalid."},
    {28003, "Error: internal reference to vorel image plane mask type is invalid."},
    {28004, "Error: cannot use field space in non- perspective windows."},
    {28005, "Error: cannot use world coordinates on this image space."},
    {28006, "Error: cannot use field space in non- perspective windows."},
    {28007, "Error: cannot use world coordinates on this image space."},

    // VoJoint
    {29000, "Error: cannot turn translate on if joint is a root or inside a single chain ik handle."},
    {29001, "Error: cannot turn roatate off if joint is a root of a single chain or spline ik handle."},
    {29002, "Error: one of either the min, max or stiffness parameters is null."},
    {29003, "Error: max less than min, or stiffness compoments not between 0 and 100(inclusive)."},
    {29004, "Error: one of either the min, max or stiffness parameters is null."},
    {29005, "Error: max less than min, or stiffness compoments not between 0 and 100(inclusive)."},

    // VoKeyframe
    {30000, "Error: keyframe is locked."},
    {30001, "Error: internal failure while attempting to move keyframe."},
    {30002, "Error: keyframe is locked."},
    {30003, "Error: internal failure while attempting to set the tangent."},
    {30004, "Error: keyframe is locked."},
    {30005, "Error: internal failure while attempting to set the tangent."},
    {30006, "Error: keyframe is locked."},
    {30007, 30008, "Error: internal failure accessing tangent types."},
    {30009, "Error: internal failure while attempting to set the tangent."},

    // VoLayer
    {31000, "Error: layers are not enabled."},
    {31001, "Error: cannot use the default layer."},
    {31002, "Error: layers are not enabled."},
    {31003, "Error: cannot use the default layer."},
    {31004, "Error: internal failure attempting to set the symmetric origin."},
    {31005, "Error: layer is not symmetric."},
    {31006, "Error: internal failure attempting to set the symmetric normal."},
    {31007, "Error: layer is not symmetric."},
    {31008, kInvalidWrapperText},
    {31009, "Error: layer is not symmetric."},
    {31010, kInvalidWrapperText},
    {31011, "Error: layer is not symmetric."},

    // VoLinearLight
    {32000, kLostObject},
    {32001, "Error: internal failure trying to get light transformation matrix."},

    // VoLocator
    {33000, kInvalidWrapperText},
    {33001, kLostObject},
    {33002, kInvalidWrapperText},
    {33003, kLostObject},

    // VoMessage
    {34000, "Error: func parameter is null."},
    {34001, "Error: may be an invalid message or there was an internal failure while attempting to install the message callback."},
    {34002, "Error: func parameter is null."},
    {34003, "Error: may be an invalid message or there was an internal failure while attempting to remove the message callback."},
    {34004, "Error: message type not in the correct range."},
    {34005, "Error: priority type requested is not handled."},

    // VoMinmaxLocator
    {35000, 35007, kLostObject},
    {35008, "Error: internal error finding attached to objects."},

    // VoMotionAction
    {36000, "Error: curve node cannot be a face."},
    {36001, "Error: curve cannot be used as a motion path."},

    // VoParamAction
    {37000, "Error: internal failure creating the keyframe."},
    {37001, "Error: internal failure adding the keyframe."},
    {37002, "Error: internal failure creating the keyframe."},
    {37003, "Error: internal failure adding the keyframe."},
    {37004, "Error: internal failure constructing the keyframe api wrapper."},
    {37005, "Error: internal failure creating new keyframe."},
    {37006, kLostObject},
    {37007, "Error: parameter size <= 0 or location or value are null."},
    {37008, kLostObject},

    // VoPickable
    {38000, 38003, kLostObject},

    // VoPixFile
    {39000, "Error: file may not be opened."},
    {39001, "Error: unknown file format."},

    // VoPolygon
    {40000, 40003, kLostObject},
    {40004, "Error: internal failure attempting to add verticies."},
    {40005, 40010, kLostObject},

    // VoPolyset and VoMesh
    {41000, kLostObject},
    {41001, "Error: internal failure adding new polygon."},
    {41002, 41003, "Error: internal failure adding new vertex."},
    {41004, "Error: internal failure accessing polygon."},
    {41005, 41007, "Error: internal failure accessing vertex."},
    {41008, 41011, kLostObject},
    {41012, "Error: parameter shaderlist is not in range."},
    {41013, "Error: parameter shaderlist is greater than the number of render info's that are available."},
    {41014, 41017, kLostObject},
    {41018, kInvalidWrapperText},
    {41019, kLostObject},
    {41020, kInvalidWrapperText},
    {41021, kLostObject},
    {41022, "Error: zero polygons."},
    {41023, 41026, kLostObject},

    // VoRadialLocator
    {42000, 42003, kLostObject},
    {42004, kInvalidWrapperText},
    {42005, kLostObject},

    // VoSetMember
    {43000, 43001, kLostObject},
    {43002, "Error: no next member."},
    {43003, 43004, kLostObject},
    {43005, "Error: no prev member."},

    // VoShader
    {44000, 44001, kLostObject},
    {44002, "Error: parameter result is null."},
    {44003, 44005, kLostObject},

    // VoShell
    {45000, 45001, "Error: internal error adding to shell."},

    // VoSpotLight
    {46000, 46001, kLostObject},

    // VoSurface
    {47000, "Error: u number of spans <= 0."},
    {47001, "Error: v number of spans <= 0."},
    {47002, "Error: u number of knots != u number of spans plus 1."},
    {47003, "Error: v number of knots != v number of spans plus 1."},
    {47004, 47005, "Error: u knot vector is not non-decreasing."},
    {47006, "Error: distances that delimit the first and last u span are not non-zero."},
    {47007, "Error: distances that delimit the first and last v span are not non-zero."},
    {47008, "Error: closed surface in u with the first row of CVs not matching the last."},
    {47009, "Error: periodic surface in u and the u number of spans < 3."},
    {47010, "Error: periodic surface in u and u degree > u number of spans."},
    {47011, "Error: internal failure accessing surface u form."},
    {47012, "Error: close surface in v with the first row of CVs not matching the last."},
    {47013, "Error: periodic surface in v and the v number of spans < 3."},
    {47014, "Error: periodc surface in v and u degree > v number of spans."},
    {47015, "Error: internal failure accessing surface v form."},
    {47016, "Error: rational component of surface CV must be greater than 0."},
    {47017, "Error: knot multiplicity exceeds the degree of the surface."},
    {47018, "Error: multiplicity values must be either 1, 2, or 3."},
    {47019, "Error: parameter uKnotVector or parameter vKnotVector or parameter controlPoints is null."},
    {47020, "Error: u number of spans <= 0."},
    {47021, "Error: v number of spans <= 0."},
    {47022, "Error: u knot vector is not non-decreasing."},
    {47023, "Error: v knot vector is not non-decreasing."},
    {47024, "Error: knot values bounding first and last span are different."},
    {47025, "Error: T[i+1] - T[i] != T[i+n+1] - T[i+n] where n is the number of spans, i = 0..2 * degree - 1 and T is the u knot vector "},
    {47026, "Error: internal failure accessing surface u form."},
    {47027, "Error: the knot values bounding the first span are not the same or the knot values bounding the last span."},
    {47028, "Error: T[i+1] - T[i] != T[i+n+1] - T[i+n] where n is the number of spans, i = 0..2 * degree - 1 and T is the v knot vector."},
    {47029, "Error: internal failure accessing surface v form."},
    {47030, "Error: closed surface in u with the first row of CVs not matching the last."},
    {47031, "Error: periodic surface in u and number of u spans is < 3."},
    {47032, "Error: periodic surface in u and the u degree > u number of spans."},
    {47033, "Error: periodic surface in u and the first u degree CVs do not match the last u degree CVs."},
    {47034, "Error: internal failure accessing surface u form."},
    {47035, "Error: closed surface in v and the first row of CVs are not the same as the last."},
    {47036, "Error: periodic surface in v and the v number of spans is < 3."},
    {47037, "Error: periodic surface in v and the v degree is > v number of spans."},
    {47038, "Error: periodic surface in v and the first v degree CVs do not match the last v degree CVs."},
    {47039, "Error: internal failure accessing surface v form."},
    {47040, "Error: rational component of surface CV must be greater than 0."},
    {47041, "Error: knot multiplicity exceeds the v degree of the surface."},
    {47042, "Error: parameter startPoint is null or parameter endPoint is null."},
    {47043, "Error: pararameter generatrix is an invalid api wrapper."},
    {47044, "Error: parameter uKnotVector is null."},
    {47045, "Error: u knot vector is not non-decreasing."},
    {47046, "Error: distances between knots that delimit the first and last span are zero."},
    {47047, "Error: parameter vKnotVector is null."},
    {47048, "Error: v knot vector is not non-decreasing."},
    {47049, 47050, kLostObject},
    {47051, "Error: parameter curveNode is an invalid api wrapper."},
    {47052, 47053, kLostObject},
    {47054, "Error: parameter whichEnds contains an invalid constant for this method."},
    {47055, "Error: insufficient knot intervals in u."},
    {47056, "Error: insufficient knot intervals in v."},
    {47057, "Error: internal failure attempting to unpile knots."},
    {47058, kLostObject},
    {47059, "Error: surface is trimmed."},
    {47060, kLostObject},
    {47061, "Error: surface is trimmed."},
    {47062, 47063, kLostObject},
    {47064, "Error: parameter VoCos is an invalid api wrapper."},
    {47065, "Error: curve on surface not attached to this surface."},
    {47066, "Error: curve on surface is being used for a trim operation."},
    {47067, kLostObject},
    {47068, "Error: internal failure while trying to make surface non-periodic."},
    {47069, "Error: parameter u is null or parameter v is null or count < 1."},
    {47070, "Error: u,v pair specified is not on the surface."},
    {47071, 47078, kLostObject},
    {47079, "Error: internal failure while rebuilding surface."},
    {47080, 47081, kLostObject},
    {47082, "Error: internal failure while inserting isoparm."},
    {47083, "Error: internal failure while creating torus."},
    {47084, kLostObject},

    // Control points of surfaces
    {48000, kLostObject},
    {48001, "Error: cannot change multiplicity of a corner cv."},

    // VoSurfacePoint
    {49000, "Error: api wrapper is invalid"},
    {49001, kLostObject},
    {49002, kInvalidWrapperText},
    {49003, kLostObject},
    {49004, kInvalidWrapperText},
    {49005, kLostObject},
    {49006, kInvalidWrapperText},
    {49007, kLostObject},
    {49008, kInvalidWrapperText},
    {49009, kLostObject},
    {49010, kInvalidWrapperText},
    {49011, kLostObject},
    {49012, kInvalidWrapperText},
    {49013, kLostObject},
    {49014, kInvalidWrapperText},
    {49015, kLostObject},
    {49016, kInvalidWrapperText},
    {49017, kLostObject},
    {49018, kInvalidWrapperText},
    {49019, kLostObject},
    {49020, kInvalidWrapperText},
    {49021, kLostObject},
    {49022, kInvalidWrapperText},
    {49023, kLostObject},

    // VoTesselate
    {50000, "Error: parameter outdag is null or parameter dagNode is invalid."},
    {50001, "Error: parameter alongU < 1 or parameter alongV < 1."},
    {50002, "Error: parameter outdag is null or parameter dagNode is invalid."},
    {50003, "Error: parameter min < 1 or max < 1 or threshold < 0 or threshold > 1.0."},
    {50004, "Error: parameter outdag is null or parameter dagNode is invalid."},
    {50005, "Error: parameter total < 1 or count_tol < 0 or curve_tol < 0 or curve_tol > 1."},

    // VoTexture
    {51000, "Error: parameter last_texture is an invalid wrapper."},
    {51001, 51002, kLostObject},
    {51003, "Error: no next texture."},
    {51004, 51006, kLostObject},
    {51007, "Error: not a file texture."},
    {51008, kLostObject},
    {51009, "Error: parameter objname is null."},
    {51010, 51011, kLostObject},
    {51012, "Error: not a file texture."},
    {51013, kLostObject},
    {51014, "Error: could not find parameter objname specified."},
    {51015, "Error: parameter objname is null."},
    {51016, 51017, kLostObject},
    {51018, "Error: not a file texture."},
    {51019, kLostObject},
    {51020, "Error: internal failure adding entry."},
    {51021, 51022, kLostObject},
    {51023, "Error: not a file texture."},
    {51024, 51031, kLostObject},

    // VoTrimCurve
    {52000, kLostObject},
    {52001, "Error: internal failure while making trim curve non-periodic."},

    // VoTrimRegion
    {53000, kLostObject},
    {53001, "Error: internal failure while making trim region non-periodic."},

    // VoUniverse
    {54000, "Error: parameter expandedName is null or fileName is null."},
    {54001, "Error: parameter fileName is absolute or relative."},
    {54002, "Error: parameter options is null."},
    {54003, "Error: parameter options contains an illegal setting."},
    {54004, "Error: parameter dagNode is invalid."},
    {54005, "Error: universe is not initialized."},
    {54006, "Error: internal failure storing parameter dag node and its children."},
    {54007, "Error: universe is not initialized."},
    {54008, "Error: internal failure storing active."},
    {54009, "Error: cannot find stage specified by parameter stageName."},
    {54010, "Error: internal failure setting new stage name."},
    {54011, "Error: universe is not initialized."},
    {54012, "Error: no next channel."},
    {54013, "Error: universe is not initialized."},
    {54014, "Error: no next layer."},
    {54015, "Error: universe is not initialized."},
    {54016, "Error: internal failure setting the creation layer."},
    {54017, "Error: universe is not initialized."},
    {54018, "Error: no next shader."},
    {54019, "Error: universe is not initialized."},
    {54020, "Error: no next camera."},
    {54021, "Error: universe is not initialized."},
    {54022, "Error: internal failure retrieving cloud."},
    {54023, "Error: construction plane not in effect"},
    {54024, kLostObject},
    {54025, "Error: universe is not initialized."},
    {54026, "Error: no subdivision body could be read from the file."},

    // VoViewFrame
    {55000, "Error: universe is not initialized."},
    {55001, kLostObject},

    // VoWindow
    {56000, kLostObject},
    {56001, "Error: internal failure attempt to create window."},
    {56002, 56003, "Error: internal failure accessing window type."},
    {56004, "Error: internal failure."},
    {56005, "Error: API Function no longer supported."},
};
// clang-format on

static_assert(std::ranges::is_sorted(kRows, {}, &Row::first));

}  // namespace

// Returns the text for an error number, or nullptr when no row covers it, so a caller that may
// pass an unknown number has to test the result before printing it. Zero is an ordinary entry and
// yields "No overloaded error.", not nullptr. The pointer refers to constant storage that lasts
// for the whole program: the caller must not free it and may keep it. The function reads only the
// constant table, so it needs no setup beforehand and gives the same answer for the same number
// each time.
const char* errorText(int number) {
    // Binary search for the first row whose last is not below number. The runs are in ascending
    // order and apart from each other, so this is the one row that could contain it. The
    // projection has to be last: for 1004 it stops at the row 1003 to 1005, because 1005 is the
    // first end not below 1004. Searching by first would pass over that row and stop at 2000, so
    // numbers in the middle or at the end of a run would be missed. The result points into kRows,
    // or to its end when number is above the last row.
    const Row* row = std::ranges::lower_bound(kRows, number, {}, &Row::last);
    // The search checks only the upper end, so the lower end is tested here to reject numbers that
    // fall into a gap. For 500 the search stops at the row for 1000, and as 1000 is above 500 the
    // result is nullptr. A negative number stops at the row for 0 and is rejected the same way.
    // For 56006 no row is left and the search returns the end, which must not be dereferenced, so
    // that comparison has to stay first, where && skips the read of first.
    return row != std::end(kRows) && row->first <= number ? row->text : nullptr;
}
