#include "common/packed_stream.h"

#include <algorithm>
#include <array>
#include <bit>

namespace qxhr {
namespace {

constexpr int kSymbols = 392;  // 0-255 literals, 256 reserved, then 15 distance classes x 9 length classes
constexpr int kReserved = 256;
constexpr int kFirstMatch = 257;
constexpr int kLengthClasses = 9;
constexpr int kLongestCode = 12;
constexpr int kRebuildAt = 4096;  // symbols counted
constexpr uint32_t kWindow = 16384;
constexpr uint32_t kWindowMask = kWindow - 1;

class AdaptiveCode {
 public:
  AdaptiveCode() {
    counts_.fill(1);
    Rebuild();
    counted_ = 3000;
  }

  int SymbolAt(uint32_t next_12_bits) const { return table_[next_12_bits]; }
  int Length(int symbol) const { return lengths_[symbol]; }
  uint32_t Code(int symbol) const { return codes_[symbol]; }

  void Count(int symbol) {
    ++counts_[symbol];
    if (++counted_ == kRebuildAt) Rebuild();
  }

 private:
  void Rebuild();
  std::array<int, kLongestCode + 1> LeavesPerLength() const;

  std::array<int, kSymbols> counts_, ranks_;  // ranks_: symbols, the most frequent first
  std::array<uint8_t, kSymbols> lengths_;
  std::array<uint16_t, kSymbols> codes_;
  std::array<int16_t, 1 << kLongestCode> table_;
  int counted_;
};

void AdaptiveCode::Rebuild() {
  // Equal counts are never swapped, and the order they end up in decides their codes: no other sort will do.
  for (int i = 0; i < kSymbols; ++i) ranks_[i] = i;
  for (int gap = kSymbols / 2; gap > 0; gap /= 2) {
    for (int i = gap; i < kSymbols; ++i) {
      for (int j = i; j >= gap && counts_[ranks_[j - gap]] < counts_[ranks_[j]]; j -= gap) {
        std::swap(ranks_[j - gap], ranks_[j]);
      }
    }
  }
  const auto leaves = LeavesPerLength();
  uint32_t code = 0;
  int rank = 0;
  for (int length = 1; length <= kLongestCode; ++length, code <<= 1) {
    for (int i = 0; i < leaves[length]; ++i, ++rank, ++code) {
      const int symbol = ranks_[rank];
      lengths_[symbol] = static_cast<uint8_t>(length);
      codes_[symbol] = static_cast<uint16_t>(code);
      const int spare = kLongestCode - length;
      std::fill_n(table_.begin() + (code << spare), size_t{1} << spare, static_cast<int16_t>(symbol));
    }
  }
  counts_.fill(1);
  counted_ = kSymbols;
}

// How many symbols get a code of each length.
std::array<int, kLongestCode + 1> AdaptiveCode::LeavesPerLength() const {
  constexpr int kNodes = kSymbols - 1;
  constexpr int kNone = 32767;  // weighs more than all symbols together
  struct Node {
    int weight = 0, depth = 0;
    int children[2];  // symbols by rank, then nodes from kSymbols on
  };
  std::array<Node, kNodes> nodes;
  int leaf = kSymbols - 1, taken = 0;
  for (int made = 0; made < kNodes; ++made) {
    for (int& child : nodes[made].children) {
      const int node_weight = taken < made ? nodes[taken].weight : kNone;
      const int leaf_weight = leaf >= 0 ? counts_[ranks_[leaf]] : kNone;
      child = node_weight < leaf_weight ? kSymbols + taken++ : leaf--;
      nodes[made].weight += std::min(node_weight, leaf_weight);
    }
  }

  constexpr int kDeepest = 16;  // counts that sum to 4096 make no deeper tree
  std::array<int, kDeepest + 1> leaves = {};
  for (int i = kNodes - 1; i >= 0; --i) {
    for (const int child : nodes[i].children) {
      if (child < kSymbols) {
        ++leaves[nodes[i].depth + 1];
      } else {
        nodes[child - kSymbols].depth = nodes[i].depth + 1;
      }
    }
  }
  for (int longest = kDeepest; longest > kLongestCode;) {
    if (leaves[longest] == 0) {
      --longest;
      continue;
    }
    int shorter = longest - 2;
    while (leaves[shorter] == 0) --shorter;
    leaves[longest] -= 2;
    leaves[longest - 1] += 1;
    leaves[shorter] -= 1;
    leaves[shorter + 1] += 2;
  }
  std::array<int, kLongestCode + 1> result;
  std::copy_n(leaves.begin(), result.size(), result.begin());
  return result;
}

// --- Unpacking

class BitReader {
 public:
  explicit BitReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  uint32_t Peek(int count) {
    while (held_ < count) {
      bits_ = bits_ << 8 | (next_ < bytes_.size() ? bytes_[next_] : 0);
      ++next_;
      held_ += 8;
    }
    return bits_ >> (held_ - count) & ((1u << count) - 1);
  }
  void Skip(int count) { held_ -= count; }
  uint32_t Take(int count) {
    const uint32_t value = Peek(count);
    Skip(count);
    return value;
  }
  // True when more bits were taken than there are.
  bool Overrun() const { return next_ > bytes_.size() && (next_ - bytes_.size()) * 8 > size_t(held_); }

 private:
  std::span<const uint8_t> bytes_;
  size_t next_ = 0;
  uint32_t bits_ = 0;
  int held_ = 0;
};

// 2^(k - 1) plus k - 1 further bits; class 0 repeats the value of the match before.
void ReadMatchField(BitReader& bits, int field_class, uint32_t& value) {
  if (field_class == 0) return;
  value = 1u << (field_class - 1);
  if (field_class > 1) value += bits.Take(field_class - 1);
}

// --- Packing

class BitWriter {
 public:
  explicit BitWriter(std::vector<uint8_t>* output) : output_(output) {}
  void Put(int count, uint32_t value) {
    bits_ = bits_ << count | (value & ((1u << count) - 1));
    for (held_ += count; held_ >= 8; held_ -= 8)
      output_->push_back(static_cast<uint8_t>(bits_ >> (held_ - 8)));
  }
  void Finish() {
    if (held_ > 0) Put(8 - held_, 0);
  }

 private:
  std::vector<uint8_t>* output_;
  uint32_t bits_ = 0;
  int held_ = 0;
};

// The match search. Its choices decide the packed bytes: a table packs to the same bytes everywhere.
class Packer {
 public:
  Packer(std::span<const uint8_t> input, std::vector<uint8_t>* output)
      : input_(input), bits_(output), window_(kWindow) {
    ahead_ = static_cast<int>(std::min(input.size(), kLookahead));
    std::copy_n(input.begin(), ahead_, window_.begin());
    loaded_ = static_cast<size_t>(ahead_);
  }

  void Run() {
    while (ahead_ > 2) PutNext();
    for (; ahead_ > 0; Advance()) PutSymbol(At(0));
    bits_.Finish();
  }

 private:
  static constexpr size_t kLookahead = 256;
  static constexpr int kBucketSize = 30;
  static constexpr uint32_t kFarthest = kWindow - 257;  // the lookahead has overwritten everything behind
  struct Bucket {
    std::array<uint32_t, kBucketSize> positions = {};
    int next = 0;
  };

  uint8_t At(uint32_t ahead) const { return window_[(position_ + ahead) & kWindowMask]; }
  uint8_t Back(uint32_t ahead, uint32_t distance) const {
    return window_[(position_ + ahead - distance) & kWindowMask];
  }
  Bucket& BucketHere() { return buckets_[((3 * At(0)) ^ (2 * At(1)) ^ At(2)) & 1023]; }

  void Advance() {
    Bucket& bucket = BucketHere();
    bucket.positions[bucket.next] = position_;
    bucket.next = (bucket.next + 1) % kBucketSize;
    if (loaded_ < input_.size()) {
      window_[(position_ + kLookahead) & kWindowMask] = input_[loaded_++];
    } else {
      --ahead_;
    }
    position_ = (position_ + 1) & kWindowMask;
  }

  // Distances to earlier places with the same hash.
  template <class Use>
  void ForEachDistance(Use&& use) {
    for (const uint32_t position : BucketHere().positions) {
      const uint32_t distance = (position_ - position) & kWindowMask;
      if (distance >= 1 && distance <= kFarthest) use(distance);
    }
  }

  // How long a match would be that begins here; short ones count as 1.
  int LongestFromHere() {
    int longest = 0;
    ForEachDistance([&](uint32_t distance) {
      int same = 0;
      while (same < 256 && same - static_cast<int>(distance) < ahead_ && At(same) == Back(same, distance))
        ++same;
      longest = std::max(longest, same > 2 ? same : 1);
    });
    return longest;
  }

  void PutNext() {
    const uint8_t first = At(0);
    std::vector<uint32_t>& distances = distances_;
    distances.clear();
    ForEachDistance([&](uint32_t d) {
      if (At(0) == Back(0, d) && At(1) == Back(1, d) && At(2) == Back(2, d)) distances.push_back(d);
    });
    Advance();
    if (distances.empty()) return PutSymbol(first);

    const int next_longest = LongestFromHere();
    int more = 0;  // bytes of the match after its first
    uint32_t nearest = 0;
    while (more < ahead_) {
      auto differs = [&](uint32_t d) { return At(more) != Back(more, d); };
      std::erase_if(distances, differs);
      if (distances.empty()) break;
      nearest = *std::min_element(distances.begin(), distances.end());
      ++more;
    }
    const int length = more + 1;
    if (next_longest > length || (next_longest == length && nearest >= 256)) return PutSymbol(first);
    PutMatch(nearest, static_cast<uint32_t>(length) - 2);
    for (; more > 0; --more) Advance();
  }

  void PutMatch(uint32_t distance, uint32_t length) {
    const int distance_class = distance == distance_ ? 0 : std::bit_width(distance);
    const int length_class = length == length_ ? 0 : std::bit_width(length);
    PutSymbol(kFirstMatch + distance_class * kLengthClasses + length_class);
    if (distance_class > 1) bits_.Put(distance_class - 1, distance);
    if (length_class > 1) bits_.Put(length_class - 1, length);
    distance_ = distance;
    length_ = length;
  }

  void PutSymbol(int symbol) {
    bits_.Put(code_.Length(symbol), code_.Code(symbol));
    code_.Count(symbol);
  }

  std::span<const uint8_t> input_;
  BitWriter bits_;
  AdaptiveCode code_;
  std::vector<uint8_t> window_;
  std::array<Bucket, 1024> buckets_;
  std::vector<uint32_t> distances_;
  size_t loaded_;
  int ahead_;  // bytes of the input in the window from position_ on
  uint32_t position_ = 0;
  uint32_t distance_ = 1, length_ = 1;  // of the last match
};

}  // namespace

StreamEnd UnpackStream(std::span<const uint8_t> stream, std::span<uint8_t> output) {
  AdaptiveCode code;
  BitReader bits(stream);
  std::vector<uint8_t> window(kWindow);  // zero: a damaged stream may copy what was never written
  uint32_t distance = 1, length = 1;
  size_t done = 0;
  auto put = [&](uint8_t byte) { output[done] = window[done & kWindowMask] = byte, ++done; };
  while (done < output.size()) {
    const int symbol = code.SymbolAt(bits.Peek(kLongestCode));
    bits.Skip(code.Length(symbol));
    code.Count(symbol);
    if (symbol == kReserved) return StreamEnd::kEndSymbol;
    if (symbol < kReserved) {
      put(static_cast<uint8_t>(symbol));
    } else {
      ReadMatchField(bits, (symbol - kFirstMatch) / kLengthClasses, distance);
      ReadMatchField(bits, (symbol - kFirstMatch) % kLengthClasses, length);
      const size_t end = done + std::min<size_t>(length + 2, output.size() - done);
      while (done < end) put(window[(done - distance) & kWindowMask]);
    }
    if (bits.Overrun()) return StreamEnd::kTooShort;
  }
  return StreamEnd::kComplete;
}

void PackStream(std::span<const uint8_t> input, std::vector<uint8_t>* stream) { Packer(input, stream).Run(); }

}  // namespace qxhr
