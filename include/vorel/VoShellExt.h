// More that can be done with shells: the kernel's objects behind them, and repairs that make them ready for other programs. VoShell.h
// tells how shells live.
//
// Repairs answer kInvalidWrapper for a shell that is gone, and kFailure where there was nothing to do or it couldn't be done. They change
// the shell in place, for good; recorded steps that need it as it was leave the history.
#pragma once
#include "vorel/VoObject.h"
#include "vorel/VoZQExt.h"

struct zq_shell;

class VOREL_API VoShellExt {
 public:
    VoShellExt() = delete;

    // ---- The kernel's objects

    /// A new shell that belongs to no node. Takes the kernel's one over, as createShellNode does, which puts it into the scene.
    static VoShell* constructShell(zq_shell* shell);
    static VoShell* constructShell(VoZQExt::VoZQShell* shell);
    static VoShellNode* createShellNode(zq_shell* shell, const char* name = nullptr);
    static VoShellNode* createShellNode(VoZQExt::VoZQShell* shell, const char* name = nullptr);
    static zq_shell* getShellPtr(const VoShell* shell);  ///< the shell's own
    static VoZQExt::VoZQShell* getVoZQShellPtr(const VoShell* shell);

    // ---- What a shell is like

    /// Every edge has its neighbour; poles don't count.
    static bool isClosed(const VoShell* shell);
    /// Edges without a neighbour. Those that are one point in space are counted in `degenerate` instead.
    static int numberOfOpenEdges(const VoShell* shell, int& degenerate);
    /// Around the control vertices of its surfaces, in its own space.
    static VoStatusCode getBoundingBox(const VoShell* shell, double min[3], double max[3]);

    // ---- Repairs

    /// Removes edges without length and boundaries without area, and closes small gaps.
    static VoStatusCode cleanup(VoShell* shell);
    /// From 0 to 1 in both parameters of every face, of which none is periodic.
    static VoStatusCode normalizeParameters(VoShell* shell);
    /// A knot wherever an edge crosses a knot line of its surface. kFailure for a shell that is gone, here and below.
    static VoStatusCode addKnotsToEdgesAtSurfaceIsoParms(VoShell* shell);
    static VoStatusCode convertEdgesToNonRational(VoShell* shell);
    /// Cuts faces on surfaces that close within the tolerance where they run across the seam.
    static VoStatusCode removeHandles(VoShell* shell, double tolerance);
    /// Takes out rows of patches that are narrower than the tolerance.
    static VoStatusCode removeMicroPatches(VoShell* shell, double tolerance);

    // Cutting faces. The parts stay joined to each other and to their neighbours. No surface of the shell is periodic any more after the
    // first two.

    /// In the middle of each direction in which their surface closes. The second argument has no effect.
    static VoStatusCode splitShell(VoShell* shell, bool reserved = false);
    /// The same within a tolerance, and each part gets a surface of its own that doesn't close any more. With `checkForm` 0, faces are
    /// only cut where they run across a seam.
    static VoStatusCode splitClosedBasis(VoShell* shell, int checkForm, double tolerance);
    /// Faces whose surface has two poles, between them. With `refit` each part gets a surface of its own. kFailure where there are none.
    static VoStatusCode splitDoublePoles(VoShell* shell, int refit);
};
