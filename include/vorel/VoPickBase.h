// Finds the objects that a shape in the world meets: a box, a ray or a sphere. The pick list has no part in it.
//
//     VoRayPick pick(origin, direction);
//     for (VoObject* each : objects) pick.add(each);
//     for (auto hit = pick.iterator(); hit; ++hit) use(hit.getHit().object, hit.getHit().point);
//
// Objects stand where their nodes put them, or where they are made when they have none. Trimmed surfaces end at their edges, and
// nothing is met in a hole.
#pragma once
#include <memory>

#include "vorel/VoObject.h"

namespace qxDGA {
class PickBase;
}

/// Copies share what was found: what is added to one is added to all.
class VOREL_API VoPickBase {
 public:
    virtual ~VoPickBase();

    /// Tests a curve, a surface, a mesh or the node of one. Hits name this wrapper, which the program keeps for as long as
    /// it looks at them. False for other objects, for wrappers that stand for nothing, and for curves where the pick is a
    /// ray: whether anything was hit, the iterator tells.
    bool add(const VoObject* object);

    /// A place among the hits. Copies stand at the same place, and go on together.
    class VOREL_API HitIterator {
     public:
        /// Back to the first one; hits that were added since are there, too.
        void first();
        void next();
        void operator++() { next(); }
        void operator++(int) { next(); }
        /// False behind the last one.
        bool valid() const;
        explicit operator bool() const { return valid(); }

        struct Place;

     protected:
        explicit HitIterator(std::shared_ptr<Place> place);
        const Place& place() const { return *m_place; }

     private:
        std::shared_ptr<Place> m_place;
    };

 protected:
    explicit VoPickBase(std::shared_ptr<qxDGA::PickBase> search);
    const std::shared_ptr<qxDGA::PickBase>& search() const { return m_search; }

 private:
    std::shared_ptr<qxDGA::PickBase> m_search;
};
