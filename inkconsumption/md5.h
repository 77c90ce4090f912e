// The MD5 digest (RFC 1321) that guards the resource file against damage; it protects from nobody.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace velora {

std::array<uint8_t, 16> Md5(std::span<const uint8_t> bytes);

}  // namespace velora
