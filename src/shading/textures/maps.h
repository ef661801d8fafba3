// Values that a texture can stand in for. The record that holds one owns the texture: copies get textures of their own, and
// comparisons look into them.
#pragma once
#include <array>
#include <memory>
#include <utility>

#include "base/fields.h"

struct AR_TextureInfo;

class AR_OwnedTexture {
 public:
    AR_OwnedTexture() = default;
    explicit AR_OwnedTexture(AR_TextureInfo* texture) : m_texture(texture) {}
    AR_OwnedTexture(const AR_OwnedTexture& other);
    AR_OwnedTexture(AR_OwnedTexture&& other) noexcept : m_texture(other.release()) {}
    AR_OwnedTexture& operator=(AR_OwnedTexture other) noexcept {
        std::swap(m_texture, other.m_texture);
        return *this;
    }
    ~AR_OwnedTexture();
    friend bool operator==(const AR_OwnedTexture& a, const AR_OwnedTexture& b);

    AR_TextureInfo* get() const { return m_texture; }
    AR_TextureInfo* operator->() const { return m_texture; }
    explicit operator bool() const { return m_texture; }
    AR_TextureInfo* release() { return std::exchange(m_texture, nullptr); }

    /// To or from a packet.
    template <class Io>
    requires requires { Io::isReading; }
    void fields(Io& io) {
        std::unique_ptr<AR_TextureInfo> texture(release());
        io(texture);
        m_texture = texture.release();
    }

 private:
    AR_TextureInfo* m_texture = nullptr;
};

struct AR_TextureType {
    std::array<float, 4> value{};  ///< red, green and blue from 0 to 255, and alpha
    AR_OwnedTexture texture;

    bool operator==(const AR_TextureType&) const = default;
};

template <class Io>
void fields(Io& io, AR_TextureType& map) {
    io("value", map.value);
    io("texture", map.texture);
}

// What the value is, for the rows of parameters.

struct AR_ColorMap : AR_TextureType {
    AR_ColorMap(float red = 0, float green = 0, float blue = 0, float alpha = 0)
        : AR_TextureType{{red, green, blue, alpha}, {}} {}
};
struct AR_ScalarMap : AR_TextureType {
    AR_ScalarMap(float number = 0) : AR_TextureType{{0, 0, 0, number}, {}} {}
    float number() const { return value[3]; }
};
/// The texture is all there is.
struct AR_TextureMap : AR_TextureType {};
