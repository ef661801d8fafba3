// A model check: looks at the current scene once, and keeps what it found.
#pragma once
#include <memory>
#include <vector>

#include "checks/findings.h"

/// It holds nothing of the scene, which may change or go meanwhile.
class McheckRun {
 public:
    /// Checks. The locators that it makes stay in the scene, if the settings say so.
    explicit McheckRun(McheckSettings settings);

    struct Row {
        std::string name;
        std::vector<McheckAnswer> answers;  ///< by the columns
        bool hasFault() const;
    };
    const McheckSettings& settings() const { return m_settings; }
    const std::vector<McheckKind>& columns() const { return m_columns; }
    /// Sorted by name. Only those with a fault, if the settings say so.
    const std::vector<Row>& rows() const { return m_rows; }
    bool hasFaults() const;

    /// How many curves, surfaces and trimmed surfaces there were, and what hung together of them: -1 where nobody asked.
    int curves() const { return m_curves; }
    int surfaces() const { return m_surfaces; }
    int trimmed() const { return m_trimmed; }
    int topologies() const { return m_topologies; }

    /// False, and the user is told, when the file can't be written.
    bool writeReport(const char* path) const;

 private:
    void count(const std::vector<McheckShape>& shapes);

    McheckSettings m_settings;
    std::vector<McheckKind> m_columns;
    std::vector<Row> m_rows;
    int m_curves = 0, m_surfaces = 0, m_trimmed = 0, m_topologies = -1;
};

/// The one that programs work with. Null before the first.
const McheckRun* mcheckCurrentRun();
void mcheckStartRun(const McheckSettings& settings);

/// Reports tell when results were last looked at.
void mcheckStampTime();
