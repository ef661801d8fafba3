/*
 * Turns a kernel object and what it is made of into indented text, and writes that to a file or
 * line by line to a hook. `Text` walks down the object by its kind: every container writes a
 * heading and then hands its parts back to `add`, while splines and surfaces end the descent with
 * their numbers. The whole text is built in memory before anything is put out. Arrays of numbers
 * can also be written in binary, through the same helper that writes the finished text.
 */
#include "nurbs/write.h"

#include <fmt/format.h>

#include <iterator>
#include <string>

#include "nurbs/build.h"

namespace {

/// Writes objects with what they are made of, each level a step further in.
class Text {
 public:
    // Null is passed over, so callers hand on optional parts such as an edge's curves unchecked.
    // The casts rely on `kind` naming the real type, and a kind without a case adds nothing.
    void add(const zq_ob* object) {
        if (!object) return;
        switch (object->kind) {
            case ZqKind::Spline:
                return addSpline(*static_cast<const zq_spline*>(object));
            case ZqKind::Curve:
                return addRing("curve", object, static_cast<const zq_curve*>(object)->first);
            case ZqKind::CurveList: {
                const Level level(*this, "curves {}", zq_count(object));
                for (const zq_curve* curve : static_cast<const zq_crvl*>(object)->curves) add(curve);
                return;
            }
            case ZqKind::Surface:
                return addSurface(*static_cast<const zq_surface*>(object));
            case ZqKind::TrimEdge:
                return addEdge(*static_cast<const zq_tedge*>(object));
            case ZqKind::Boundary:
                return addRing("boundary", object, static_cast<const zq_boundary*>(object)->first);
            case ZqKind::Face:
                return addFace(*static_cast<const zq_face*>(object));
            case ZqKind::Shell:
                return addRing("shell", object, static_cast<const zq_shell*>(object)->first);
        }
    }

    const std::string& get() const { return m_text; }

 private:
    /// A heading, and everything that follows one step further in.
    struct Level {
        // The heading is written before the depth grows, so it stands at the level of its owner's
        // parts. The object must be a named local: a temporary would take the step back at once,
        // and the contents would line up with the heading.
        template <class... Arguments>
        Level(Text& text, fmt::format_string<Arguments...> format, Arguments&&... arguments) : owner(text) {
            owner.line(fmt::format(format, std::forward<Arguments>(arguments)...));
            owner.m_depth += 2;
        }
        ~Level() { owner.m_depth -= 2; }
        Text& owner;
    };

    // In a shell's dump the shell stands at column 0, its faces at 2, their surfaces at 4 and the
    // knots of these at 6.
    void line(const std::string& content) { m_text.append(m_depth, ' ').append(content).push_back('\n'); }

    // With a plain `{}` fmt writes the shortest decimal that reads back as the same double, so 0.1
    // stays 0.1 and no digits are lost.
    void numbers(const char* name, const double* values, size_t count) {
        std::string content = name;
        for (size_t i = 0; i < count; ++i) fmt::format_to(std::back_inserter(content), " {}", values[i]);
        line(content);
    }

    // One line for each control point, with all the values of its stride. Twelve values with a
    // stride of 4 give three lines; a remainder shorter than a stride is left out.
    template <class Record>
    void points(const Record& record) {
        const size_t stride = record.stride();
        for (size_t i = 0; i + stride <= record.cvs.size(); i += stride)
            numbers("point", &record.cvs[i], stride);
    }

    template <class Element>
    void addRing(const char* name, const zq_ob* owner, const Element* first) {
        const Level level(*this, "{} {}", name, zq_count(owner));
        // The ring ends where `next` leads back to the first element. A null `next` ends it too,
        // and an empty ring writes its heading alone.
        for (const Element* p = first; p; p = p->next == first ? nullptr : p->next) add(p);
    }

    void addSpline(const zq_spline& s) {
        const Level level(*this, "spline dim {} degree {} spans {} rational {} form {}", s.dim, s.degree,
                          s.spans, s.rational, static_cast<int>(s.form));
        numbers("knots", s.knots.data(), s.knots.size());
        points(s);
    }

    void addSurface(const zq_surface& s) {
        const Level level(*this, "surface dim {} rational {}", s.dim, s.rational);
        // Both directions share one layout, and comparing addresses tells which letter to write.
        for (const auto* d : {&s.u, &s.v}) {
            line(fmt::format("{} degree {} spans {} form {} pole {}", d == &s.u ? 'u' : 'v', d->degree,
                             d->spans, static_cast<int>(d->form), d->pole));
            numbers("knots", d->knots.data(), d->knots.size());
        }
        points(s);
    }

    void addEdge(const zq_tedge& e) {
        // The twin is only noted as true or false; its own contents aren't written here.
        const Level level(*this, "edge reversed {} twin {}", e.reversed, e.twin != nullptr);
        add(e.pedge);
        add(e.edge);
    }

    void addFace(const zq_face& f) {
        const Level level(*this, "face flipped {} type {}", f.flipNormal, f.type);
        add(f.surface);
        // The boundaries follow the surface directly, without a heading that counts them.
        for (const zq_boundary* b = f.outer; b; b = b->next == f.outer ? nullptr : b->next) add(b);
    }

    std::string m_text;
    int m_depth = 0;
};

// Shared by all calls of `zq_print`; null stands for the standard output.
void (*printHook)(const char*) = nullptr;

// Bytes go out as they lie in memory, so a reader needs the same number format and byte order. A
// count of 0 succeeds if the pointers aren't null.
template <class Number>
int writeRaw(const Number* values, int count, FILE* file) {
    if (!values || !file || count < 0) return -1;
    return std::fwrite(values, sizeof(Number), count, file) == static_cast<size_t>(count) ? 0 : -1;
}

}  // namespace

int zq_write(const zq_ob* object, FILE* file) {
    if (!object || !file) return -1;
    Text text;
    text.add(object);
    return writeRaw(text.get().data(), static_cast<int>(text.get().size()), file);
}

int zq_print(const zq_ob* object, int lines) {
    if (!object) return -1;
    Text text;
    text.add(object);
    size_t from = 0;
    // A negative `lines` is never met by the counter, so the end of the text stops the loop; 0
    // prints nothing.
    for (int i = 0; i != lines && from < text.get().size(); ++i) {
        // `line` closes every line with a line feed, so the search finds one. Without it, `npos +
        // 1` would wrap to 0 and printing would start over.
        const size_t end = text.get().find('\n', from) + 1;
        const std::string line = text.get().substr(from, end - from);
        // The hook gets the line feed too, and the pointer holds only during the call.
        printHook ? printHook(line.c_str()) : static_cast<void>(std::fputs(line.c_str(), stdout));
        from = end;
    }
    return 0;
}

void zq_init_prstr(void (*hook)(const char*)) {
    printHook = hook;
}

int zq_fwrite_ints(const int* values, int count, FILE* file) {
    return writeRaw(values, count, file);
}
int zq_fwrite_doubles(const double* values, int count, FILE* file) {
    return writeRaw(values, count, file);
}
