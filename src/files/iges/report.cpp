#include "files/iges/report.h"

#include <fmt/format.h>

#include "files/translation/numbers.h"
#include "files/translation/output_file.h"

namespace iges {

namespace {

class Page {
 public:
    template <class... Values>
    void line(fmt::format_string<Values...> format, Values&&... values) {
        text += fmt::format(format, std::forward<Values>(values)...) + '\n';
    }
    void heading(std::string_view title) { line("\n\n{}\n{}\n", title, std::string(title.size(), '*')); }

    /// Long values go on below.
    void field(std::string_view label, std::string_view value) {
        constexpr size_t kWidth = 40;
        if (value.empty()) value = "<Not Specified>";
        line(" {:>37}  {:<40}", label, value.substr(0, kWidth));
        while (value.size() > kWidth) {
            value.remove_prefix(kWidth);
            line(" {:>37}  {:<40}", "", value.substr(0, kWidth));
        }
    }

    std::string text;
};

void addProduct(Page& page, const Header& header, const Options* options) {
    page.heading("Product Information");
    page.field("Product ID from Sender:", header.sender);
    page.field("Product ID for Receiver:", header.receiver);
    page.field("Model Space Scale:", fmt::format("{:f}", header.scale));
    page.field("Units:", header.units.name);
    page.field("Number of Line Thickness Gradations:", std::to_string(header.lineWeights));
    page.field("Width of Thickest Line:", fmt::format("{:f} {}", header.lineWidth, header.units.name));
    page.field("Time File Generated:", header.time);
    page.field("Model Space Tolerance:", header.resolution > 1e-6
                                             ? fmt::format("{:f} {}", header.resolution, header.units.name)
                                             : fmt::format("{:G} {}", header.resolution, header.units.name));
    char extent[kLongestNumber];
    page.field("Approximate Maximum Coordinate Value:",
               {extent, DT_formatNumber(extent, header.extent, options ? options->precision : 12)});
    page.field("Drafting Standard Code:", std::to_string(header.draftingStandard));
    page.field("Author:", header.author);
    page.field("Author's Organization:", header.organisation);
    constexpr int kFirstWithTimeOfChange = 7;
    if (!options || options->version >= kFirstWithTimeOfChange)
        page.field("Time Created or Last Modified:", header.timeOfChange);
}

void addOptions(Page& page, const Options& options) {
    page.heading("Configuration Parameters");
    page.line(" {:<39}{}", "Parameter", "Value");
    page.line(" {:<39}{}\n", "---------", "-----");
    for (const OptionLine& row : describe(options)) {
        page.line(" {:<39}{}", row.name, row.value);
        page.line(" {:<39}{}\n", row.label, row.meaning);
    }
}

constexpr int kThingWidth = 28;

void addThings(Page& page, std::string_view title, const std::map<Thing, int>& things) {
    page.heading(title);
    page.line(" Vorel Entity Name            Count");
    page.line(" -----------------            -----");
    int total = 0;
    for (const auto& [thing, count] : things) {
        page.line(" {:<{}}{:6}", nameOf(thing), kThingWidth, count);
        total += count;
    }
    page.line(" ----------------------------------");
    page.line("{:<27}{:8}\n", " Total:", total);
}

void addSkippedThings(Page& page, const std::map<std::pair<Thing, Missing>, int>& things) {
    page.heading("Vorel Entities Skipped");
    if (things.empty()) return page.line("None.");
    page.line(" Vorel Entity Name            Count  Error Description");
    page.line(" -----------------            -----  -----------------");
    int total = 0;
    for (const auto& [key, count] : things) {
        page.line(" {:<{}}{:6}  {:<22}", nameOf(key.first), kThingWidth, count, nameOf(key.second));
        total += count;
    }
    page.line(" -----------------------------------------------------");
    page.line("{:<27}{:8}\n", " Total:", total);
}

void addEntities(Page& page, std::string_view title, const std::map<std::pair<int, int>, int>& entities) {
    page.heading(title);
    page.line("   Entity      Form   Description                  Count");
    page.line(" Type Number  Number");
    page.line(" -----------  ------  -----------                  -----");
    int total = 0;
    for (const auto& [key, count] : entities) {
        page.line("{:8}{:10}    {:<28}{:6}", key.first, key.second, nameOf(key.first, key.second), count);
        total += count;
    }
    page.line(" -------------------------------------------------------");
    page.line("{:<48}{:8}\n", "Total:", total);
}

void addSkippedEntities(Page& page, const std::map<std::tuple<int, int, Missing>, int>& entities) {
    page.heading("IGES Entities Skipped");
    if (entities.empty()) return page.line("None.");
    page.line("   Entity      Form   Description                  Count     Error");
    page.line(" Type Number  Number                                      Description");
    page.line(" -----------  ------  -----------                  -----  -----------");
    int total = 0;
    for (const auto& [key, count] : entities) {
        const auto& [type, form, why] = key;
        page.line("{:8}{:10}    {:<28}{:6}  {:<22}", type, form, nameOf(type, form), count, nameOf(why));
        total += count;
    }
    page.line(" --------------------------------------------------------------------");
    page.line("{:<48}{:8}\n", "Total:", total);
}

}  // namespace

std::string reportName(const std::string& fileName, Report::Direction direction) {
    const qxOS::Filename name(fileName);
    return qxOS::Filename::join(name.dirname(), name.baseTrunk()) +
           (direction == Report::Store ? ".vorel2iges" : ".iges2vorel");
}

bool Report::write(const Header& header, const std::vector<std::string>& comments, const Options* options,
                   int seconds) const {
    const bool isStore = m_direction == Store;
    Page page;
    page.line("\n\n{:>67}\n\n",
              isStore ? "--- VOREL IGES PREPROCESSOR REPORT ---" : "--- VOREL IGES POSTPROCESSOR REPORT ---");
    page.line("Translation summary of file:");
    for (size_t at = 0; at < header.fileName.size(); at += 80)
        page.line("{}", header.fileName.substr(at, 80));
    page.heading("Comments");
    for (const std::string& comment : comments) page.line("{}", comment);
    page.heading("System Information");
    page.field("Sending System:", header.system);
    page.field("Preprocessor Version:", header.preprocessor);
    if (isStore) page.field("Target System:", header.target);
    addProduct(page, header, options);
    if (options) addOptions(page, *options);

    if (isStore) {
        addThings(page, "Vorel Entities Processed", m_things);
        addSkippedThings(page, m_skippedThings);
        addEntities(page, "IGES Entities Created", m_entities);
    } else {
        addEntities(page, "IGES Entities Read", m_entities);
        addSkippedEntities(page, m_skippedEntities);
        addThings(page, "Vorel Entities Created", m_things);
    }
    for (const auto* texts : {&warnings, &messages})
        for (const std::string& text : *texts) page.line("{}", text);
    page.line("\nElapsed time (hh:mm:ss): {:02}:{:02}:{:02}\n\n", seconds / 3600, seconds / 60 % 60,
              seconds % 60);
    page.line("***************************** End of Log File *********************************");
    DT_OutputFile file(reportName(header.fileName, m_direction));
    file.write(page.text);
    return file.close();
}

}  // namespace iges
