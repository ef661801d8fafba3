// The smallest graph runner, written from docs/graph-runners.md alone: its graphs give back what they get. A script is a text of words
// that say how:
//
//     hide       each result takes the place of the objects that it was made from
//     drop       there are no results
//     name=TEXT  of all results
//     first=N    only so many shapes of each
//     same       all results have one identifier
//     refuse     the script can't be loaded
//     stray      answers to nobody come before each answer
//     lie        the results hold nonsense
//     hang, die  while it calculates
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace {

using Bytes = std::string;
using Uuid = std::array<char, 16>;

// Exit code 0 stands for every way out: a closed connection, a message that can't be read, or the
// word die. _Exit runs no destructors, so this can be called from any depth.
[[noreturn]] void leave() {
    std::_Exit(0);  // nobody is at the other end any more
}

// ---- Frames

void readAll(int socket, char* to, size_t size) {
    // recv may hand over only a part, so this goes on until everything is there. A closed
    // connection gives 0 and an error -1, and both end the program.
    while (size > 0) {
        const ssize_t got = ::recv(socket, to, size, 0);
        if (got <= 0) leave();
        to += got, size -= got;
    }
}
// A frame is a 4-byte length in the machine's own byte order, then that many bytes. Length 0 gives
// an empty payload, which main passes over.
Bytes readFrame(int socket) {
    uint32_t length;
    readAll(socket, reinterpret_cast<char*>(&length), sizeof length);
    Bytes payload(length, '\0');
    readAll(socket, payload.data(), length);
    return payload;
}
template <class T>
void put(Bytes& to, T value) {
    to.append(reinterpret_cast<const char*>(&value), sizeof value);
}
void writeFrame(int socket, const Bytes& payload) {
    Bytes frame;
    put<uint32_t>(frame, payload.size());
    frame += payload;
    // send may take only a part, so done counts what has gone. MSG_NOSIGNAL turns a closed
    // connection into an error here; otherwise SIGPIPE would kill the program before it could
    // leave with 0.
    for (size_t done = 0; done < frame.size();) {
        const ssize_t sent = ::send(socket, frame.data() + done, frame.size() - done, MSG_NOSIGNAL);
        if (sent <= 0) leave();
        done += sent;
    }
}

// Reads a message from front to back. It holds only a reference, so the message must outlive it.
struct Reader {
    const Bytes& bytes;
    size_t at = 0;

    const char* take(size_t count) {
        // The subtraction can't wrap, because at never passes the size, while at + count could.
        // With 10 bytes and at = 8, asking for 3 finds only 2 and leaves.
        if (bytes.size() - at < count) leave();
        at += count;
        return bytes.data() + at - count;
    }
    template <class T>
    T get() {
        T value;
        // Numbers follow each other without padding, so this place may not be aligned for T;
        // memcpy doesn't mind.
        std::memcpy(&value, take(sizeof value), sizeof value);
        return value;
    }
    /// Copies what is the same both ways.
    void pass(size_t count, Bytes& to) { to.append(take(count), count); }
    // For counts and flags that belong in the answer and also decide how many bytes come next.
    template <class T>
    T passNumber(Bytes& to) {
        const T value = get<T>();
        put(to, value);
        return value;
    }
};

// ---- Shapes: what was received becomes what can be sent

constexpr size_t kNumber = sizeof(double);

// Points arrive as three numbers. On a surface only two of them go back; the third must still be
// read, or the next point would start in the wrong place.
void passCurve(Reader& in, Bytes& out, bool isOnSurface = false) {
    const auto degree = in.passNumber<uint8_t>(out);
    const auto isRational = in.passNumber<uint8_t>(out);
    in.pass(2, out);
    const auto count = in.passNumber<uint32_t>(out);
    for (uint32_t i = 0; i < count; ++i) {
        in.pass(2 * kNumber, out);
        isOnSurface ? void(in.take(kNumber)) : in.pass(kNumber, out);
    }
    // Knots, then a weight for each point if it is rational. Degree 2 with 3 points has 3 + 2 + 1
    // = 6 knots and 3 weights: 9 numbers, 72 bytes.
    in.pass((count + degree + 1 + (isRational ? count : 0)) * kNumber, out);
}

/// Curves, how they are joined, and a tolerance that is never sent.
void passCurves(Reader& in, Bytes& out, bool isOnSurface) {
    const auto count = in.passNumber<uint32_t>(out);
    for (uint32_t i = 0; i < count; ++i) passCurve(in, out, isOnSurface);
    // The word that says how curves are joined goes back for free curves, but not for the loops of
    // a surface.
    isOnSurface ? void(in.take(sizeof(uint32_t))) : in.pass(sizeof(uint32_t), out);
    in.take(kNumber);
}

void passSurface(Reader& in, Bytes& out) {
    const auto degreeU = in.passNumber<uint8_t>(out), degreeV = in.passNumber<uint8_t>(out);
    const auto isRational = in.passNumber<uint8_t>(out);
    in.pass(4, out);
    // Held as size_t so that countU * countV isn't cut to 32 bits.
    const size_t countU = in.passNumber<uint32_t>(out), countV = in.passNumber<uint32_t>(out);
    const size_t points = countU * countV, knots = countU + degreeU + 1 + countV + degreeV + 1;
    // One block, since nothing in it changes. Degree 3 both ways with 4 x 4 points, not rational:
    // 48 coordinates and 8 + 8 knots make 64 numbers, 512 bytes.
    in.pass((3 * points + knots + (isRational ? points : 0)) * kNumber, out);
    in.take(kNumber);
    // A surface without faces has the count 0 here and passes whole.
    const auto faces = in.passNumber<uint32_t>(out);
    for (uint32_t i = 0; i < faces; ++i) {
        const auto loops = in.passNumber<uint32_t>(out);
        for (uint32_t k = 0; k < loops; ++k) passCurves(in, out, true);
    }
}

// The values are those in the messages, two bytes each; a shape in an answer begins with one of
// them.
enum Kind : uint16_t {
    kNull = 1,
    kPoint = 2,
    kCurve = 4,
    kCurves = 8,
    kSurface = 16,
    kSurfaces = 32,
    kBody = 64,
    kGroup = 128,
    kVector = 256,
    kPlane = 512,
    kMesh = 1024
};

/// The members of groups stand alone.
void passShapes(Reader& in, std::vector<Bytes>& shapes) {
    // Groups are opened by recursion into the same list and nulls are left out, so shapes can end
    // up with more or fewer entries than the count says.
    for (auto left = in.get<uint32_t>(); left > 0; --left) {
        const auto kind = in.get<uint16_t>();
        if (kind == kGroup) {
            passShapes(in, shapes);
            continue;
        }
        if (kind == kNull) {
            in.take(2 * in.get<uint32_t>());
            continue;
        }
        // The reference holds only until the list grows again. That is why groups are dealt with
        // above, before an entry is made.
        Bytes& out = shapes.emplace_back();
        put(out, kind);
        switch (kind) {
            case kPoint:
            case kVector:
                in.pass(3 * kNumber, out);
                break;
            case kPlane:
                in.pass(12 * kNumber, out);
                // Planes go back longer than they came: 12 numbers in, 15 out.
                for (const double scale : {1.0, 1.0, 1.0}) put(out, scale);
                break;
            case kCurve:
                passCurve(in, out);
                break;
            case kCurves:
                passCurves(in, out, false);
                break;
            case kSurface:
                passSurface(in, out);
                break;
            case kSurfaces:
                for (auto count = in.passNumber<uint32_t>(out); count > 0; --count) passSurface(in, out);
                in.pass(sizeof(uint32_t), out);
                break;
            case kBody:
                // The length is written before the bytes, as the argument is evaluated first. What
                // is in a body is never looked at.
                in.pass(in.passNumber<uint32_t>(out), out);
                break;
            case kMesh:
                // Both counts go along with their data: 4 vertices take 96 bytes and 2 triangles
                // 24.
                in.pass(3 * kNumber * in.passNumber<uint32_t>(out), out);
                in.pass(3 * sizeof(uint32_t) * in.passNumber<uint32_t>(out), out);
                put<uint32_t>(out, 0);  // normals
                break;
            default:
                // The length of an unknown kind can't be told, so nothing after it could be read
                // either.
                leave();
        }
    }
}

// ---- Inputs

struct Input {
    Uuid id;
    // Kept with their count in front, exactly as they came, so that calculate can append them as a
    // complete list.
    Bytes contexts;
    std::vector<Bytes> shapes;
};

void passContexts(Reader& in, Bytes& out) {
    for (auto left = in.passNumber<uint32_t>(out); left > 0; --left) {
        const auto kind = in.passNumber<uint16_t>(out);
        in.pass(sizeof(Uuid), out);
        // Bytes that follow the identifier, by kind; kinds not listed have none. Kind 5 takes 2 +
        // 16 + 13 = 31 bytes in all.
        const std::map<int, size_t> more{{3, 4}, {5, 13}, {7, 9}, {9, 4}, {12, 12}};
        if (const auto found = more.find(kind); found != more.end()) in.pass(found->second, out);
    }
}

// Only inputs of type 0 are kept and get a result. The others are read just to find where the next
// one begins, so each size must be exact.
std::vector<Input> readInputs(Reader& in) {
    std::vector<Input> picked;
    for (auto left = in.get<uint32_t>(); left > 0; --left) {
        const auto id = in.get<Uuid>();
        switch (in.get<uint16_t>()) {
            case 0: {
                Input& input = picked.emplace_back();
                input.id = id;
                passContexts(in, input.contexts);
                passShapes(in, input.shapes);
                break;
            }
            case 2:
            case 7:
                in.take(2 * in.get<uint32_t>());
                break;
            case 3:
                in.take(kNumber);
                break;
            case 4:
                in.take(1);
                break;
            case 5:
            case 6:
                in.take(4 * kNumber);
                break;
            case 8:
                in.take(in.get<uint32_t>());
                in.take(5);
                break;
            default:
                break;
        }
    }
    return picked;
}

// ---- Scripts

struct Script {
    std::map<std::string, std::string> words;

    bool says(const char* word) const { return words.contains(word); }

    /// False when there is none.
    bool load(Reader& in) {
        in.take(sizeof(Uuid));
        std::string path;
        // The path comes in 16-bit units and each is cut to one char, so only plain ASCII paths
        // arrive whole.
        for (auto left = in.get<uint32_t>(); left > 0; --left) path += static_cast<char>(in.get<uint16_t>());
        // The same program may load many scripts; words of the last one must not stay.
        words.clear();
        // If the path is a FIFO, opening it blocks until somebody writes. The tests use this for a
        // runner that never finishes loading.
        std::ifstream file(path);
        for (std::string word; file >> word;) {
            // "first=2" gives first and 2. "hide" has no '=', so both positions are held at its
            // size, 4, and the value is empty; without that, substr would throw.
            const size_t equals = std::min(word.find('='), word.size());
            words[word.substr(0, equals)] = word.substr(std::min(equals + 1, word.size()));
        }
        return !path.empty() && !says("refuse");
    }

    Bytes calculate(const std::vector<Input>& inputs) const {
        if (says("die")) leave();
        while (says("hang")) ::pause();
        Bytes out;
        // The count must agree with what the loop writes, so drop is asked for in both places.
        put<uint32_t>(out, says("drop") ? 0 : inputs.size());
        for (const Input& input : inputs) {
            if (says("drop")) break;
            put(out, says("same") ? inputs[0].id : input.id);
            const std::string name = says("name") ? words.at("name") : "copy";
            put<uint32_t>(out, name.size());
            // Through unsigned char, or a byte such as 0xE9 would become 0xFFE9 instead of 0x00E9.
            for (const char letter : name) put<uint16_t>(out, static_cast<unsigned char>(letter));
            size_t count = input.shapes.size();
            // More than there are means all: first=9 with 2 shapes gives 2. The value must be a
            // number, since stoul throws otherwise and nobody catches it.
            if (says("first")) count = std::min(count, size_t(std::stoul(words.at("first"))));
            // The lie promises 2147483647 shapes, while only the real ones follow.
            put<uint32_t>(out, says("lie") ? 0x7fffffff : count);
            for (size_t i = 0; i < count; ++i) out += input.shapes[i];
            // The contexts begin with their own count; without hide, a bare 0 takes that place.
            if (says("hide"))
                out += input.contexts;
            else
                put<uint32_t>(out, 0);
        }
        for (int list = 0; list < 3; ++list) put<uint32_t>(out, 0);  // messages, inputs that went and came
        return out;
    }
};

int connectTo(int port) {
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(static_cast<uint16_t>(port));
    if (::connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) < 0) leave();
    return socket;
}

/// Tells the one who has started it where it waits, and waits for him there.
int meet(int port) {
    const int server = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* plain = reinterpret_cast<sockaddr*>(&address);
    // Port 0 lets the system choose a free one, and getsockname then tells which. It listens
    // before anybody hears of the place, so an early connection waits in the queue and isn't
    // refused.
    if (::bind(server, plain, size) < 0 || ::listen(server, 1) < 0 || ::getsockname(server, plain, &size) < 0)
        leave();
    const std::string place = "127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    Bytes payload;
    put<uint32_t>(payload, place.size());
    const int starter = connectTo(port);
    // The text has its own length inside the frame: 15 letters make a payload of 19 bytes and a
    // frame of 23.
    writeFrame(starter, payload + place);
    ::close(starter);
    // Waits without limit. If accept fails, the -1 makes the first recv fail and the program
    // leaves.
    return ::accept(server, nullptr, nullptr);
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return 1;
    const int socket = meet(std::atoi(arguments[1]));
    readFrame(socket);  // who the other one is
    writeFrame(socket, "\1");

    Script script;
    std::vector<Input> inputs;
    // Ends only through leave, usually when the other side closes the connection.
    while (true) {
        const Bytes message = readFrame(socket);
        if (message.empty()) continue;
        Reader in{message};
        const auto opcode = in.get<uint8_t>();
        const auto id = in.get<uint32_t>();
        if (opcode == 32 || opcode == 200) continue;  // the user's unit; a request that was cancelled
        Bytes answer;
        // Each answer repeats the opcode and the number of its request, by which the other side
        // can match them. Opcodes unknown here get just these five bytes.
        put(answer, opcode);
        put(answer, id);
        bool isDone = true;
        if (opcode == 29) isDone = script.load(in);
        // The inputs stay until the next ones come, so several calculations can use them.
        if (opcode == 30) inputs = readInputs(in), put<uint32_t>(answer, 0);
        if (opcode == 36) put<uint32_t>(answer, 0);
        if (opcode == 37) answer.append(16, '\0');
        if (opcode == 101) answer += script.calculate(inputs);
        if (script.says("stray")) {
            Bytes other = answer;
            // Byte 0 is the opcode, so this changes the request number and the copy belongs to no
            // request. An empty frame goes ahead of it.
            other[1] = static_cast<char>(other[1] + 7);
            writeFrame(socket, {});
            writeFrame(socket, other);
        }
        if (!isDone) {
            // A refusal replaces the whole answer with 7 bytes: 200, the request number, the
            // opcode that failed and a 7. Only loading a script can lead here.
            answer = "\xc8";
            put(answer, id);
            put(answer, opcode);
            put<uint8_t>(answer, 7);
        }
        writeFrame(socket, answer);
    }
}
