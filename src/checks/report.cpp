// The report of a model check, as people read it and programs take it apart.
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <memory>

#include "base/linear/points.h"
#include "base/text.h"
#include "checks/run.h"
#include "display/views/units.h"
#include "system/locations.h"
#include "system/user_messages.h"
#include "universe/stages.h"
#include "vorel/product.h"

namespace {

// Zero until mcheckStampTime is first called; the report shows the time of writing as long as that
// lasts.
time_t checkTime = 0;

// Builds the text of one report, section by section, in m_text. It refers to the run and its
// settings, so the run must outlive it.
class Report {
 public:
    explicit Report(const McheckRun& run) : m_run(run), m_settings(run.settings()) {}

    // The order of the calls is the order of the sections. The text is moved out at the end, so an
    // instance serves for one report.
    std::string write(const char* path) {
        writeHeader(path);
        writeTolerances();
        writeScope();
        writeCounts();
        writeRows();
        return std::move(m_text);
    }

 private:
    // Takes printf-style formats, so strings are passed as c_str() and the values must match the
    // conversions.
    template <class... Values>
    void add(const char* format, const Values&... values) {
        m_text += qxString::CString::format(format, values...);
    }

    void writeHeader(const char* path) {
        const VO_Stage* stage = VO_Stage::activeStage();
        const char* scene = stage ? stage->wireFile() : nullptr;
        // ctime_r needs at least 26 characters and ends its text with a line break, so a blank
        // line follows the date.
        char date[32] = "\n";
        const time_t time = checkTime ? checkTime : std::time(nullptr);
        ctime_r(&time, date);
        add("Vorel Check Model Results\n\n");
        add("SOFTWARE-SYSTEM  |  %s\n", product_name);
        add("SOFTWARE-VERSION |  %s\n", version_no);
        add("WIRE-FILE        |  %s\n", scene ? scene : "");
        add("REPORT           |  %s\n", path);
        add("USER             |  %s\n", userName().c_str());
        add("CHECK-DATE       |  %s\n", date);
    }

    // ---- Tables

    void writeTitle(const char* title) {
        // Five blanks and 27 columns make 32, which puts the bar in line with those of the rows.
        add("     %-27s|     Value     \n", title);
        add("--------------------------------|----------------\n");
    }
    void addLength(const char* name, double value) {
        // Converts in place, but value is a copy, so the settings keep their own units.
        UNITS_to_display(0, &value);
        add("%-32s| %10f [%s]\n", name, value, UNITS_main_label(0));
    }
    void addAngle(const char* name, double radians) {
        // Degrees come first, since the unit conversion starts from them: half of pi goes in as
        // 90.
        double value = qxLinear::toDegrees(radians);
        UNITS_to_display(1, &value);
        add("%-32s| %10f [%s]\n", name, value, UNITS_main_label(1));
    }
    void addNumber(const char* name, double value) { add("%-32s| %10f \n", name, value); }
    void addCount(const char* name, int value) { add("%-32s| %10d \n", name, value); }

    void writeTolerances() {
        const MO_tolerance_record& tolerances = m_settings.tolerances;
        add("\n");
        writeTitle("Tolerances");
        add("%-32s| %s\n", "Construction Presets", m_settings.presetName.c_str());
        addLength("Curve Fit Distance", tolerances.curveFit);
        addCount("Curve Fit Checkpoints", tolerances.checkpoints);
        addLength("Maximum Gap Distance", tolerances.maxContinuityGap);
        addAngle("Continuity Angle", tolerances.continuityAngle);
        addNumber(m_settings.usesVdaCurvature ? "VDA Continuity Curvature" : "Continuity Curvature",
                  tolerances.curvature);
        addLength("Topology Distance", tolerances.topologicalG0);
        addAngle("Tangent Angle Maximum", tolerances.topologicalG1);
        addNumber("Curvature Maximum", tolerances.topologicalG2);
        addLength("Duplicate Tolerance", m_settings.duplicate);
        addLength("Short Edge", m_settings.shortEdge);
        addLength("Tiny Spans", m_settings.shortSpan);
        // In scientific form, since %10f has six decimals and would print a separation of 1e-7 as
        // zero.
        add("%-32s| %10.1E\n", "Indistinct Knots", m_settings.knotSeparation);
        addLength("Min. Radius of Curvature", m_settings.leastRadius);
        addCount("Maximum Degree", m_settings.mostDegree);
        addCount("Maximum Spans", m_settings.mostSpans);
        addCount("Waviness Infl Allowed Per Curve", m_settings.inflections);
        // Prints -1 when no number per span is set, which writeScope shows as off.
        addCount("Waviness Infl Allowed Per Span", m_settings.inflectionsInSpan.value_or(-1));
    }

    void addScope(const char* name, const char* value) { add("%-32s|  %s\n", name, value); }

    void writeScope() {
        struct Line {
            const char* name;
            McheckKind kind;
        };
        // The rows appear in this order. The list stops at waviness because the row for
        // inflections per span, which isn't looked up as a kind of its own, goes between it and
        // kBehind.
        constexpr Line kBefore[] = {{"Copies", McheckKind::Copies},
                                    {"Rationals", McheckKind::Rational},
                                    {"Periodics", McheckKind::Periodic},
                                    {"Multiple Trim Regions", McheckKind::SeveralRegions},
                                    {"Multiple Knots", McheckKind::MultipleKnots},
                                    {"Internal Tangent Discontinuity", McheckKind::InnerKinks},
                                    {"Non-Planar Curves", McheckKind::NonPlanar},
                                    {"Duplicates Within Tolerance", McheckKind::Duplicates},
                                    {"Short Edges", McheckKind::ShortEdges},
                                    {"Tiny Spans", McheckKind::TinySpans},
                                    {"Indistinct Knots", McheckKind::IndistinctKnots},
                                    {"Minimum Radius of Curvature", McheckKind::SmallRadius},
                                    {"Curve | Bndy Self Intersection", McheckKind::SelfIntersection},
                                    {"Face Intersection Loops", McheckKind::LoopIntersection},
                                    {"Maximum Degree", McheckKind::Degree},
                                    {"Maximum Spans", McheckKind::Spans},
                                    {"Surface | Planar Curve Waviness", McheckKind::Waviness}};
        constexpr Line kBehind[] = {{"Normal Consistency", McheckKind::VisualNormals},
                                    {"Max. Gap Distance  - G0", McheckKind::G0},
                                    {"Tangent Angle      - G1", McheckKind::G1},
                                    {"Curvature          - G2", McheckKind::G2}};
        // Indexed by the value of the scope setting, so the order here must match that
        // enumeration, and a new value there needs a new name here.
        constexpr const char* kScopes[] = {"All", "Active", "Visible"};
        const auto addSwitch = [&](const char* name, bool on) { addScope(name, on ? "ON" : "off"); };

        add("\n\n");
        writeTitle("Check Scope");
        addScope("Check", !m_settings.curves    ? "Surfaces"
                          : m_settings.surfaces ? "Both Curves and Surfaces"
                                                : "Curves");
        addScope("Objects", kScopes[static_cast<int>(m_settings.scope)]);
        addScope("Report", m_settings.errorsOnly ? "Only Errors" : "All");
        for (const auto& [name, kind] : kBefore) addSwitch(name, m_settings.wants(kind));
        // On only when waviness is checked at all and a number per span is set.
        addSwitch("Inflections Per Span",
                  m_settings.wants(McheckKind::Waviness) && m_settings.inflectionsInSpan.has_value());
        for (const auto& [name, kind] : kBehind) addSwitch(name, m_settings.wants(kind));
        // Unlike the other switches, this row is left out altogether when curvature isn't checked.
        if (m_settings.wants(McheckKind::G2)) addSwitch("VDA Curvature", m_settings.usesVdaCurvature);
    }

    void writeCounts() {
        add("\n\n  Geometry Description   |  Number Checked:\n");
        add("-------------------------|-----------------\n");
        // Negative means that the run never worked out topologies, which differs from finding
        // none: 0 is printed as a count.
        if (m_run.topologies() < 0)
            add("Topologies Found         |  Not Calculated\n");
        else
            add("Topologies Found         |  %5d\n", m_run.topologies());
        const std::pair<const char*, int> counts[] = {
            {"Curve", m_run.curves()}, {"Surface", m_run.surfaces()}, {"Trimmed Surface", m_run.trimmed()}};
        bool isEmpty = true;
        // Kinds with a count of zero get no row; if none is left, one line says so.
        for (const auto& [name, count] : counts)
            if (count > 0) add("%-25s|  %5d\n", name, count), isEmpty = false;
        if (isEmpty) add("Nothing Checked.\n");
        add("\n\n");
    }

    // ---- Findings

    static std::string centred(const std::string& text, size_t width) {
        // An odd blank goes to the right: "ab" in a width of 5 gets one before and two behind.
        // Text wider than the column isn't cut, so widths must be worked out beforehand.
        const size_t room = width > text.size() ? width - text.size() : 0;
        return std::string(room / 2, ' ') + text + std::string(room - room / 2, ' ') + "|";
    }
    static std::string left(const std::string& text, size_t width) {
        return text + std::string(width > text.size() ? width - text.size() : 0, ' ') + "|";
    }

    void writeRows() {
        const auto& rows = m_run.rows();
        if (m_run.columns().empty() || rows.empty()) return;
        constexpr const char* kName = "   Name";
        // least becomes the widest heading among the shown columns, and no column gets narrower
        // than that.
        size_t nameWidth = std::string(kName).size(), least = 0;
        for (const McheckRun::Row& row : rows) nameWidth = std::max(nameWidth, row.name.size());

        // shown holds indices into the columns and so into the answers of a row; widths runs
        // parallel to shown.
        std::vector<size_t> shown, widths;
        for (size_t i = 0; i < m_run.columns().size(); ++i) {
            const auto isFault = [i](const McheckRun::Row& row) {
                return row.answers[i] && row.answers[i]->isFault;
            };
            // When only errors are wanted, a column without a fault in the rows is dropped before
            // it can widen least.
            if (m_settings.errorsOnly && std::ranges::none_of(rows, isFault)) continue;
            shown.push_back(i);
            least = std::max(least, std::string(mcheckName(m_run.columns()[i])).size());
        }
        // A pass of its own, since least is final only after the last shown column.
        for (const size_t i : shown) {
            widths.push_back(least);
            for (const McheckRun::Row& row : rows)
                if (row.answers[i]) widths.back() = std::max(widths.back(), row.answers[i]->text.size());
        }

        m_text += left(kName, nameWidth);
        for (size_t k = 0; k < shown.size(); ++k)
            m_text += centred(mcheckName(m_run.columns()[shown[k]]), widths[k]);
        m_text += '\n';
        for (const McheckRun::Row& row : rows) {
            m_text += left(row.name, nameWidth);
            for (size_t k = 0; k < shown.size(); ++k) {
                // No answer leaves the cell blank but keeps its width, so the bars stay in line.
                const McheckAnswer& answer = row.answers[shown[k]];
                m_text += centred(answer ? answer->text : "", widths[k]);
            }
            m_text += '\n';
        }
    }

    const McheckRun& m_run;
    const McheckSettings& m_settings;
    std::string m_text;
};

}  // namespace

bool McheckRun::writeReport(const char* path) const {
    // Without a path nothing is composed or opened, and the call ends in the failure message.
    const std::string text = path ? Report(*this).write(path) : "";
    FILE* file = path ? std::fopen(path, "w") : nullptr;
    bool isWritten = file && std::fwrite(text.data(), 1, text.size(), file) == text.size();
    // fclose can fail where fwrite didn't, as buffered text may be written out only then. It comes
    // first in the condition so that the file is closed after a failed write too.
    if (file) isWritten = std::fclose(file) == 0 && isWritten;
    if (!isWritten) api_error_printf("Check Model: can't write the report to %s.\n", path ? path : "no file");
    return isWritten;
}

void mcheckStampTime() {
    // Later reports carry this time, until the next call replaces it.
    checkTime = std::time(nullptr);
}
