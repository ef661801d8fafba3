// A program's own data on an object or on the whole scene: bytes of a fixed size, under a number of the program's choice.
// Files store them. Derive a class that knows what they mean:
//
//     class Price : public VoBlindData {
//      public:
//         explicit Price(VoObject* part) : VoBlindData(part, 4711, sizeof(double)) {}
//         double value() {
//             double value = 0;
//             if (getData()) std::memcpy(&value, getData(), sizeof value), convert(value);
//             return value;
//         }
//         void setValue(double value) {
//             if (!getData()) create();
//             if (getData()) std::memcpy(getData(), &value, sizeof value), setEndian();
//         }
//     };
//
// Control vertices, curves on surface, nodes, polygons, polysets and their vertices, shaders and trim regions can carry data.
// None of this can be undone.
#pragma once
#include <cstdint>
#include <memory>

#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoObject;

class VOREL_API VoBlindData {
 public:
    /// Of the scene. Data of another size count as not there.
    VoBlindData(int userType, unsigned long long size);
    /// Of an object. The wrapper may go meanwhile.
    VoBlindData(VoObject* owner, int userType, unsigned long long size);
    VoBlindData(const VoBlindData& other);
    VoBlindData& operator=(const VoBlindData& other);
    virtual ~VoBlindData();

    /// All bytes are 0 then. kAlreadyCreated when getData() answers them already, kAlreadyPresent when there are others under
    /// the same number.
    virtual VoStatusCode create();
    /// kNotFound when there are none.
    virtual VoStatusCode deleteData();
    /// There is something that can carry the data.
    virtual bool isValid() const;

 protected:
    /// Null while there are none.
    char* getData() const;
    /// The bytes are as this machine writes them: call it after changing them.
    void setEndian();
    // Turn a value round that a machine of the other byte order wrote.
    void convert(short& value) const;
    void convert(int& value) const;
    void convert(float& value) const;
    void convert(double& value) const;

 private:
    struct Header;
    Header* header() const;

    std::unique_ptr<VoObject> m_owner;  ///< null for those of the scene
    bool m_isOfScene;
    int32_t m_type;
    uint64_t m_size;
};
