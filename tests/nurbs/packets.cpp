/*
 * Writes NURBS surfaces, faces and shells as packets into memory, reads them back and compares the
 * two. The fixture follows the objects with an "owners" packet that refers to them in order, and
 * reading takes them from it, so the n-th result answers to the n-th object written. Each read
 * starts from packets.bytes, which lets a test change the bytes in between. The results belong to
 * the test, which puts them into handles or deletes them.
 */
#include "nurbs/packets.h"

#include <gtest/gtest.h>

#include "../packets/fixture.h"
#include "base/os/memory.h"
#include "face_fixtures.h"

namespace {

/// What was written comes back as the objects that a reader takes one by one.
class KernelPackets : public testing::Test {
 protected:
    void write(const std::vector<const zq_ob*>& objects) {
        packets.write([&](ioWriteContext& io) {
            qxZQ::WriteInterface out(io);
            for (const zq_ob* object : objects) out.writePF(object);
            io.startPacket("owners", nullptr);
            io.writeInt(static_cast<int>(objects.size()));
            for (const zq_ob* object : objects) io.writeReference(object);
            io.endPacket();
        });
    }

    std::vector<zq_ob*> read() {
        std::vector<zq_ob*> objects;
        // The stream is closed before the memory under it is replaced. New memory for each read
        // keeps the many reads of HostileBytes apart.
        packets.stream.close();
        packets.memory = std::make_unique<qxOS::MemoryIOStream>();
        size_t done = 0;
        packets.memory->write(packets.bytes.data(), packets.bytes.size(), done);
        packets.memory->seek(0);
        packets.stream.openIOStream(*packets.memory);
        ioReadContext context(packets.stream, nullptr);
        qxZQ::ReadInterface in(context);
        ioSimplePacketRegistry registry(true);
        qxZQ::registerPackets(registry, &in);
        // Runs inside readFile. Objects are taken in the order in which write() referred to them,
        // and a refused one leaves a null in its place.
        registry.add("owners", [&](ioClientReadContext& client) {
            objects.resize(client.io.getCount());
            for (zq_ob*& object : objects) object = in.take<zq_ob>();
        });
        context.associateRegistry(&registry);
        context.readFile();
        status = context.getStatus();
        if (status != ioGood) {
            // The handler may have taken objects before the read failed. The caller gets an empty
            // list, so they have to be deleted here.
            for (zq_ob*& object : objects) zq_delete(&object);
            return {};
        }
        context.keepUsedObjects();
        in.deleteUnclaimed();
        return objects;
    }

    Packets packets;
    int status = 0;
};

bool sameNumbers(const std::vector<double>& a, const std::vector<double>& b) {
    // Bits are compared because == would take -0.0 for 0.0 and call a NaN unequal to itself. The
    // sizes come first to keep memcmp within both arrays.
    return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size() * sizeof(double)) == 0;
}

TEST_F(KernelPackets, NumbersComeBackToTheLastBit) {
    const Surface plate = makeTorus(3, 1);
    plate->cvs[0] = -0.0;
    plate->cvs[1] = std::nan("7");
    plate->u.pole = 2;
    write({plate.get()});
    const std::vector<zq_ob*> objects = read();
    ASSERT_EQ(objects.size(), 1U);
    const Surface back(static_cast<zq_surface*>(objects[0]));
    EXPECT_EQ(back->shares, 1);
    EXPECT_TRUE(sameNumbers(back->cvs, plate->cvs));
    for (const auto direction : {&zq_surface::u, &zq_surface::v}) {
        const auto &was = (*plate).*direction, &is = (*back).*direction;
        EXPECT_TRUE(sameNumbers(is.knots, was.knots));
        EXPECT_EQ(std::tuple(is.degree, is.spans, is.form, is.pole),
                  std::tuple(was.degree, was.spans, was.form, was.pole));
    }
}

TEST_F(KernelPackets, FacesShareTheirSurfaceAndTwinsMeetAgain) {
    const Surface plane = makePlane();
    const Face one = makeFace(plane.get(), {makeLoop({{0, 0}, {1, 0}, {1, 1}}), makeCircle(0.7, 0.3, 0.1)});
    const Surface ring = makeTorus(3, 1);
    const Shell torus(
        zq_sh_face(zq_bld_face(nullptr, nullptr, nullptr, ring.get(), 0, 0, zq_bld_srf_bnd(ring.get(), 1))));
    // The shell must be closed before it is written, or finding no open edges after the read would
    // prove nothing.
    ASSERT_EQ(zq_n_sh_null_twin(torus.get(), 0), 0);
    write({one.get(), torus.get(), plane.get()});

    const std::vector<zq_ob*> objects = read();
    ASSERT_EQ(objects.size(), 3U);
    const Face face(static_cast<zq_face*>(objects[0]));
    const Shell shell(static_cast<zq_shell*>(objects[1]));
    const Surface surface(static_cast<zq_surface*>(objects[2]));
    ASSERT_TRUE(face && shell && surface);
    EXPECT_EQ(face->surface, surface.get());
    // One share is the face's and one the handle's, because the plane was listed among the owners
    // too.
    EXPECT_EQ(surface->shares, 2);
    EXPECT_EQ(zq_ring_length(face->outer), 2);
    // At v = 0.3, u = 0.2 is outside the triangle, 0.7 is the centre of the circular hole, and
    // 0.95 is in the triangle but clear of the circle.
    for (const double u : {0.2, 0.7, 0.95})
        EXPECT_EQ(zq_q_f_uv_act(face.get(), u, 0.3), zq_q_f_uv_act(one.get(), u, 0.3)) << u;

    EXPECT_EQ(zq_n_sh_null_twin(shell.get(), 0), 0);
    zq_for_ring(shell->first->outer->first, [](const zq_tedge* edge) { EXPECT_EQ(edge->twin->twin, edge); });
    EXPECT_EQ(shell->first->surface->shares, 1);
}

TEST_F(KernelPackets, NothingLeaksThatNobodyTakes) {
    const Surface plane = makePlane();
    const Face face = makeFace(plane.get(), {makeLoop({{0, 0}, {1, 0}, {1, 1}})});
    const Shell shell(zq_sh_srf(plane.get()));
    packets.write([&](ioWriteContext& io) {
        qxZQ::WriteInterface out(io);
        out.writePF(face.get());
        out.writePF(shell.get());
        out.writePF(face->outer->first->pedge);
    });
    EXPECT_TRUE(read().empty());  // the sanitizer tells of leaks
    // A failed read returns an empty list as well, so the status has to tell the two apart.
    EXPECT_EQ(status, ioGood);
}

TEST_F(KernelPackets, BrokenObjectsDontCostTheFile) {
    const Surface good = makePlane(), broken = makePlane();
    // One number fewer than the knots call for. Only this surface becomes null; the status must
    // stay good, or read() would return no objects at all.
    broken->cvs.pop_back();
    write({good.get(), broken.get()});
    const std::vector<zq_ob*> objects = read();
    ASSERT_EQ(objects.size(), 2U);
    const Surface back(static_cast<zq_surface*>(objects[0]));
    EXPECT_TRUE(back);
    EXPECT_FALSE(objects[1]);
}

/// Whatever a byte is changed to, the read ends, and what it gives can be evaluated.
TEST_F(KernelPackets, HostileBytes) {
    const Surface plane = makePlane(4);
    const Face face = makeFace(plane.get(), {makeCircle(0.5, 0.5, 0.2)});
    const Shell shell(zq_sh_srf(plane.get()));
    write({face.get(), shell.get()});
    const std::string whole = packets.bytes;
    int accepted = 0, refused = 0;
    for (size_t at = 8; at < whole.size(); ++at) {
        // The masks flip the lowest bit, the highest bit and all eight. Every trial starts from
        // the whole bytes again, so exactly one byte differs.
        for (const unsigned char change : {0x01, 0x80, 0xFF}) {
            packets.bytes = whole;
            packets.bytes[at] = static_cast<char>(packets.bytes[at] ^ change);
            const std::vector<zq_ob*> objects = read();
            (status == ioGood ? accepted : refused)++;
            for (zq_ob* object : objects) {
                zq_box(object);
                // An entry can be null even after a good read, so its kind is looked at only
                // behind this check.
                if (object && object->kind == ZqKind::Face)
                    zq_q_f_uv_act(static_cast<zq_face*>(object), 0.5, 0.5);
                zq_delete(&object);
            }
        }
    }
    // Both outcomes have to be frequent, or the loop would have tried little more than one of the
    // two paths.
    EXPECT_GT(accepted, 100);
    EXPECT_GT(refused, 100);
}

}  // namespace
