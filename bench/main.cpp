// All measurements in one table, each beside its rival:
//
//     bench [--benchmark_filter=text]
//
// A measurement is named after what it does. Its rival has the same name, a bar and who it is: "closest point | Open
// CASCADE". A ratio above 1 says how many times faster this library is. What counts its items is given per item.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <map>
#include <string>
#include <vector>

namespace {

struct Row {
    std::string what, rival, notes;
    double ours = 0, theirs = 0;  ///< seconds; 0 when not measured
};

std::string shortTime(double seconds) {
    if (seconds <= 0) return "";
    constexpr std::pair<double, const char*> kUnits[] = {{1, "s"}, {1e-3, "ms"}, {1e-6, "us"}, {1e-9, "ns"}};
    char text[32] = "";
    for (const auto& [unit, name] : kUnits) {
        if (seconds < unit && unit > 1e-9) continue;
        std::snprintf(text, sizeof text, "%.3g %s", seconds / unit, name);
        break;
    }
    return text;
}

class Table final : public benchmark::BenchmarkReporter {
 public:
    bool ReportContext(const Context&) override {
        print("", "this library", "rival", "ratio", "");
        return true;
    }

    void ReportRuns(const std::vector<Run>& runs) override {
        for (const Run& run : runs) {
            if (run.run_type != Run::RT_Iteration) continue;
            if (run.error_occurred) {
                std::printf("%s: %s\n", run.benchmark_name().c_str(), run.error_message.c_str());
                continue;
            }
            add(run);
        }
    }

 private:
    /// Shows the row at once, and again when its rival has run: some take minutes.
    void add(const Run& run) {
        const std::string& name = run.run_name.function_name;
        const size_t bar = name.find(" | ");
        std::string what = name.substr(0, bar);
        if (!run.run_name.args.empty()) what += ", " + run.run_name.args;
        Row& row = m_rows[what];
        row.what = what;
        const bool isReal = run.run_name.time_type.ends_with("real_time");
        double seconds = (isReal ? run.real_accumulated_time : run.cpu_accumulated_time) /
                         static_cast<double>(run.iterations);
        const auto items = run.counters.find("items_per_second");
        if (items != run.counters.end()) seconds = 1 / items->second.value;
        const bool isRival = bar != std::string::npos;
        (isRival ? row.theirs : row.ours) = seconds;
        if (isRival) row.rival = name.substr(bar + 3);
        for (const auto& [counter, value] : run.counters) {
            if (counter.ends_with("_per_second")) continue;
            char note[96];
            std::snprintf(note, sizeof note, "%s%s %.3g", isRival ? "its " : "", counter.c_str(),
                          value.value);
            row.notes += (row.notes.empty() ? "" : ", ") + std::string(note);
        }
        print(row);
    }

    static void print(const Row& row) {
        char ratio[32] = "";
        if (row.ours > 0 && row.theirs > 0) std::snprintf(ratio, sizeof ratio, "%.3g", row.theirs / row.ours);
        const std::string rival = row.rival.empty() ? "" : shortTime(row.theirs) + " " + row.rival;
        print(row.what, shortTime(row.ours), rival, ratio, row.notes);
    }

    static void print(const std::string& what, const std::string& ours, const std::string& theirs,
                      const std::string& ratio, const std::string& notes) {
        std::printf("%-50s %12s  %-28s %6s  %s\n", what.c_str(), ours.c_str(), theirs.c_str(), ratio.c_str(),
                    notes.c_str());
        std::fflush(stdout);
    }

    std::map<std::string, Row> m_rows;
};

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    if (benchmark::ReportUnrecognizedArguments(argc, argv)) return 1;
    Table table;
    benchmark::RunSpecifiedBenchmarks(&table);
    return 0;
}
