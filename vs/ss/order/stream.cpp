// Quantiles of a stream of observations, after Zhang and Wang's "A fast algorithm for approximate quantiles in high
// speed data streams". The stream is cut into partitions that about double in size, and a partition into blocks. Of
// each full block every second observation is kept, on level 1; where that level is taken, both are merged, and every
// second one of them goes on to level 2, and so on. What is kept knows a lower and an upper bound of its rank.
#include <algorithm>
#include <bit>
#include <cmath>

#include "vs/rng/scalar.hpp"
#include "vs/ss/compute.hpp"
#include "vs/ss/order/groups.hpp"
#include "vs/ss/order/quantile.hpp"

namespace ss::order {
namespace {

template <class T>
struct Kept {
  T value;
  std::int64_t lowest, highest;  // rank, counted from 1
};

/// Merges two ascending rows, a before b where they are equal, and keeps every `step`th number. `to` has room for one
/// more.
template <int step, class T>
void merge(const Kept<T>* a, std::int64_t lengthA, const Kept<T>* b, std::int64_t lengthB, Kept<T>* to) {
  const Kept<T>*const endA = a + lengthA, *const endB = b + lengthB;
  // The lowest ranks of the last numbers taken.
  std::int64_t lowestA = 0, lowestB = 0, place = step - 1;
  const auto put = [&](const Kept<T>& kept) { to[place++ / step] = kept; };
  while (a < endA && b < endB) {
    const bool first = !(a->value > b->value);
    const std::int64_t highest = a->highest + b->highest - 1;
    if (first) {
      put({a->value, a->lowest + lowestB, highest});
      lowestA = a++->lowest;
    } else {
      put({b->value, b->lowest + lowestA, highest});
      lowestB = b++->lowest;
    }
  }
  const std::int64_t highestA = lengthA > 0 ? endA[-1].highest : 0, highestB = lengthB > 0 ? endB[-1].highest : 0;
  for (; a < endA; ++a) put({a->value, a->lowest + lowestB, a->highest + highestB});
  for (; b < endB; ++b) put({b->value, b->lowest + lowestA, b->highest + highestA});
}

/// A stretch of the stream. What there is of it is the same for all variables.
struct Partition {
  std::int64_t size, block;  // observations that it takes, and that a block takes
  std::int64_t count;        // observations so far
  std::int64_t room;         // bytes for a variable
  char* memory;

  std::int64_t waiting() const { return count % block; }
  /// Bit l - 1 is set where level l is taken: blocks count like a binary number.
  std::int64_t taken() const { return count / block; }
  std::int64_t half() const { return block / 2; }
  int levels() const { return std::bit_width(static_cast<std::uint64_t>(size / block)); }

  /// Level 0 is spare.
  template <class T>
  Kept<T>* level(std::int64_t variable, int l) const {
    return reinterpret_cast<Kept<T>*>(memory + variable * room) + l * (half() + 1);
  }
  /// The observations that wait for their block to be full.
  template <class T>
  T* row(std::int64_t variable) const {
    return reinterpret_cast<T*>(level<T>(variable, levels() + 1));
  }
};

/// No stream is that long, and no accuracy wants it in a single partition.
constexpr int mostPartitions = 50;

/// Partition j of a stream. False where memory ends.
template <class T>
bool start(Partition& partition, int j, T accuracy, std::int64_t variables) {
  const T inverse = 1 / accuracy;
  const auto end = [=](int j) { return static_cast<T>((std::int64_t{1} << (j + 1)) - 1) * inverse; };
  if (end(j + 1) > static_cast<T>(std::int64_t{1} << mostPartitions)) return false;
  const std::int64_t size = static_cast<std::int64_t>(end(j + 1)) - static_cast<std::int64_t>(end(j));
  const T doublings = static_cast<T>(__gakdLn(static_cast<double>(accuracy) * size) * 1.4426950408889634);
  // Of a single observation nothing would be kept.
  const std::int64_t block = std::max<std::int64_t>(static_cast<std::int64_t>(doublings * inverse), 2);
  partition = {.size = size, .block = block, .count = 0, .room = 0, .memory = nullptr};
  partition.room = (partition.levels() + 1) * (partition.half() + 1) * sizeof(Kept<T>) + block * sizeof(T);
  partition.room = (partition.room + blockAlignment - 1) / blockAlignment * blockAlignment;
  std::int64_t bytes;
  if (__builtin_mul_overflow(variables, partition.room, &bytes)) return false;
  partition.memory = core::allocate<char>(bytes).release();
  return partition.memory != nullptr;
}

/// What a task keeps of its stream.
struct Stream {
  std::int64_t dimension;
  std::size_t valueBytes;  // of the precision that its rows have room for
  Selection variables;
  int count = 0;  // of partitions
  Partition partitions[mostPartitions];

  /// Null where memory ends.
  static Stream* create(const SSTask& task, std::size_t valueBytes) {
    Selection variables = Selection::of(task);
    void* const room = variables.variables ? ozt_serv_allocate(sizeof(Stream), blockAlignment) : nullptr;
    return room == nullptr ? nullptr
                           : new (room) Stream{task.integer(task.dimension), valueBytes, std::move(variables), 0, {}};
  }
  static void release(Stream* stream) {
    stream->shorten(0);
    stream->~Stream();
    ozt_serv_deallocate(stream);
  }
  void shorten(int to) {
    while (count > to) core::release(partitions[--count].memory);
  }
  /// Whether the task's variables are these, or some of them.
  bool covers(const SSTask& task) const {
    std::int64_t rank = 0;
    for (std::int64_t j = 0; j < dimension && task.variableIndices; ++j) {
      const bool known = rank < variables.count && variables.variables[rank] == j;
      if (!known && task.selects(j)) return false;
      rank += known;
    }
    return variables.count > 0;
  }
};

/// Puts a full row away.
template <class T>
void keep(const Partition& partition, std::int64_t variable, std::int64_t taken, T* row) {
  sort(row, partition.block);
  const std::int64_t half = partition.half();
  const int merges = std::countr_one(static_cast<std::uint64_t>(taken));
  // Rows go to and fro between the spare one and the level where they come to rest.
  Kept<T>* to = partition.level<T>(variable, merges + 1);
  Kept<T>* other = partition.level<T>(variable, 0);
  if (merges % 2 != 0) std::swap(to, other);
  for (std::int64_t i = 0; i < half; ++i) to[i] = {row[2 * i], 2 * i + 1, 2 * i + 1};
  for (int l = 1; l <= merges; ++l) {
    std::swap(to, other);
    merge<2>(partition.level<T>(variable, l), half, other, half, to);
  }
}

/// Makes room for n more observations. False where memory ends.
template <class T>
bool extend(Stream& stream, std::int64_t n, T accuracy) {
  if (stream.count > 0) n -= stream.partitions[stream.count - 1].size - stream.partitions[stream.count - 1].count;
  for (; n > 0; n -= stream.partitions[stream.count++].size)
    if (!start(stream.partitions[stream.count], stream.count, accuracy, stream.variables.count)) return false;
  return true;
}

/// There is room for all observations.
template <class T>
void add(Stream& stream, const Observations<T>& data, const ThreadingServices* services) {
  // Partitions that aren't full: the open one, and empty ones behind it.
  Partition* open = stream.partitions + stream.count;
  while (open > stream.partitions && open[-1].count < open[-1].size) --open;

  // By columns, neighbours share cache lines, so that a thread takes some together from block to block.
  const std::int64_t variables = stream.variables.count, step = data.rows ? 1 : data.p;
  const std::int64_t threads = usefulThreads(services, variables, data.n);
  const std::int64_t together =
      data.rows ? 1 : std::min<std::int64_t>((variables + threads - 1) / threads, 64 / sizeof(T));
  core::runTasks(services, (variables + together - 1) / together, threads, [&](std::int64_t group, std::int64_t) {
    const Partition* partition = open;
    std::int64_t count = partition->count;
    for (std::int64_t first = 0, length; first < data.n; first += length, count += length) {
      if (count == partition->size) count = (++partition)->count;
      const std::int64_t waiting = count % partition->block;
      length = std::min({partition->block - waiting, partition->size - count, data.n - first});
      for (std::int64_t v = group * together; v < std::min((group + 1) * together, variables); ++v) {
        const std::int64_t j = stream.variables.variables[v];
        const T* const x = data.x + (data.rows ? j * data.n + first : first * data.p + j);
        T* const row = partition->row<T>(v);
        for (std::int64_t i = 0; i < length; ++i) row[waiting + i] = x[i * step];
        if (waiting + length == partition->block) keep(*partition, v, count / partition->block, row);
      }
    }
  });
  for (std::int64_t left = data.n; left > 0; ++open) {
    const std::int64_t length = std::min(open->size - open->count, left);
    open->count += length;
    left -= length;
  }
}

/// Finds the quantiles of a variable. `work` has room for three times what is kept of it.
template <class T>
void read(const Stream& stream, std::int64_t variable, const T* orders, std::int64_t count, Kept<T>* work,
          std::int64_t room, T* results) {
  Kept<T>*merged = work, *other = work + room, *const sorted = other + room;
  std::int64_t length = 0, total = 0;
  const auto add = [&](const Kept<T>* kept, std::int64_t more) {
    merge<1>(kept, more, merged, length, other);
    std::swap(merged, other);
    length += more;
  };
  for (int j = 0; j < stream.count; ++j) {
    const Partition& partition = stream.partitions[j];
    T* const row = partition.row<T>(variable);
    if (partition.waiting() > 0) sort(row, partition.waiting());
    for (std::int64_t i = 0; i < partition.waiting(); ++i) sorted[i] = {row[i], i + 1, i + 1};
    add(sorted, partition.waiting());
    for (int l = 1; l <= partition.levels(); ++l)
      if ((partition.taken() >> (l - 1) & 1) != 0) add(partition.level<T>(variable, l), partition.half());
    total += partition.count;
  }
  for (std::int64_t k = 0; k < count; ++k) {
    const T target = static_cast<T>(total) * orders[k];
    std::int64_t best = 2 * total;
    for (std::int64_t i = 0; i < length; ++i) {
      const T rank = static_cast<T>(merged[i].lowest + merged[i].highest) * T(0.5);
      const auto distance = static_cast<std::int64_t>(std::abs(rank - target));
      if (distance < best) {
        best = distance;
        results[k] = merged[i].value;
      }
    }
  }
}

template <class T>
int computeStreamQuantiles(SSTask& task, std::uint32_t method, const ThreadingServices* services) {
  if (!task.observationCount || task.integer(task.observationCount) < 0) return SSStatusBadObservationCount;
  const std::int64_t n = task.integer(task.observationCount);
  if (n > 0) {
    if (!task.observations) return SSStatusNoObservations;
    if (!task.observationStorage) return SSStatusNoIntegerParameter;
    if (!isStorage(task.integer(task.observationStorage))) return SSStatusBadStorage;
  }
  T* const results = task.streamQuantiles;
  const T* const orders = task.streamQuantileOrders;
  const T* const accuracy = task.streamQuantileParams;
  if (results == nullptr) return SSStatusNoStreamQuantiles;
  if (orders == nullptr) return SSStatusNoStreamQuantileOrders;
  if (!task.streamQuantileOrderCount) return SSStatusBadStreamQuantileOrderCount;
  const std::int64_t count = task.integer(task.streamQuantileOrderCount);
  if (count < 0) return SSStatusBadStreamQuantileOrderCount;
  if (!task.streamQuantileParamCount) return SSStatusNoStreamQuantileParamCount;
  if (task.integer(task.streamQuantileParamCount) != 1) return SSStatusBadStreamQuantileParamCount;
  if (!std::all_of(orders, orders + count, isOrder<T>)) return SSStatusBadStreamQuantileOrderCount;
  if (accuracy == nullptr) return SSStatusNoStreamQuantileParams;
  if ((method & (SSMethodReadStream | SSMethodAddToStream)) == 0) return SSStatusBadMethod;
  if (!task.dimension) return SSStatusBadDimension;
  if (!(*accuracy > 0 && *accuracy <= 1)) return SSStatusBadStreamQuantileAccuracy;

  auto* stream = static_cast<Stream*>(task.streamQuantileState);
  const bool isNew = stream == nullptr;
  if (isNew) {
    if (task.integer(task.dimension) < 1) return SSStatusBadDimension;
    stream = Stream::create(task, sizeof(T));
    if (stream == nullptr) return SSStatusNoMemory;
  } else {
    if (task.integer(task.dimension) != stream->dimension || sizeof(T) != stream->valueBytes)
      return SSStatusBadDimension;
    if (!stream->covers(task)) return SSStatusNoVariableIndices;
  }
  // Nothing is added before there is room for everything.
  const bool reading = (method & SSMethodReadStream) != 0;
  const int before = stream->count;
  core::Block<Kept<T>> work;
  std::int64_t room = 0;
  bool fits = stream->variables.count == 0 || extend(*stream, n, *accuracy);
  for (int j = 0; j < stream->count && reading; ++j)
    room += stream->partitions[j].levels() * stream->partitions[j].half() + stream->partitions[j].block;
  if (fits && reading) fits = static_cast<bool>(work = core::allocate<Kept<T>>(3 * room + 1));
  if (!fits) {
    stream->shorten(before);
    if (isNew) Stream::release(stream);
    return SSStatusNoMemory;
  }
  if (isNew) {
    task.streamQuantileState = stream;
    task.cleanupFunction = __gakSQuantilesFreeBuffers;
    task.cleanupCount = 1;
  }
  if (stream->variables.count == 0) return 0;
  if (n > 0) add(*stream, Observations<T>::of(task), services);
  for (std::int64_t v = 0; v < stream->variables.count && reading; ++v)
    read(*stream, v, orders, count, work.get(), room, results + v * count);
  return 0;
}
}  // namespace
}  // namespace ss::order

void __gakSQuantilesFreeBuffers(SSTask* task) {
  if (auto* stream = static_cast<ss::order::Stream*>(task->streamQuantileState); stream != nullptr)
    ss::order::Stream::release(stream);
  task->streamQuantileState = nullptr;
}

int _gakdSSStreamQuantiles(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices* services) {
  return ss::order::computeStreamQuantiles<double>(*task, method, services);
}
int _gaksSSStreamQuantiles(SSTask* task, std::uint64_t, std::uint32_t method, const ThreadingServices* services) {
  return ss::order::computeStreamQuantiles<float>(*task, method, services);
}
