// Creation, editors and deletion of summary-statistics tasks.
#include "vs/ss/task.hpp"

#include <iterator>
#include <new>
#include <variant>

#include "platform/memory.hpp"
#include "vs/rng/stream.hpp"  // StatusBadArgument

namespace {
// Checks the arguments on a stack copy of the record, because integer() needs the width flag to
// read them, and allocates only once they pass. The fields not named here start as zero, and
// deletion relies on that: cleanupCount is 0 and both work pointers are null.
int create(SSTask** task, std::uint32_t precision, const void* p, const void* n, const void* storage, void* x,
           void* weights, const void* indices, std::uint32_t intWidthFlag) {
  const SSTask record{.intWidthFlag = intWidthFlag,
                      .taskKind = 2,
                      .precision = precision,
                      .dimension = {p},
                      .observationCount = {n},
                      .variableIndices = {indices},
                      .observations = {x},
                      .weights = {weights},
                      .observationStorage = {storage}};
  // The null test must come first, as integer() reads through the address.
  if (p == nullptr || record.integer(record.dimension) < 1) return SSStatusBadDimension;
  if (x != nullptr) {
    if (storage == nullptr) return SSStatusNoIntegerParameter;
    const std::int64_t word = record.integer(record.observationStorage);
    // The whole word is compared, not its bits: 0x10000 and 0x20000 pass, but both together,
    // 0x30000, are refused.
    if (word != SSStorageRows && word != SSStorageColumns) return SSStatusBadStorage;
    if (n == nullptr || record.integer(record.observationCount) < 1) return SSStatusBadObservationCount;
  }
  *task = static_cast<SSTask*>(ozt_serv_allocate(sizeof(SSTask), blockAlignment));
  // By now *task has been overwritten, so running out of memory leaves it null.
  if (*task == nullptr) return SSStatusNoMemory;
  new (*task) SSTask(record);
  return 0;
}

// The field that an identifier reaches, and the status returned when its new value is null.
struct Parameter {
  std::variant<std::monostate, RealArray SSTask::*, IntegerArray SSTask::*> field;
  int missing;
};
// Indexed by identifier. The empty entry stands at 0 for SSParamNone, and the rest follow
// parameters.def just as the SSParam enumerators do, so both must keep the same order.
constexpr Parameter parameters[] = {
    {},
#define PARAMETER(name, field, missing) {&SSTask::field, missing},
#include "vs/ss/parameters.def"
#undef PARAMETER
};

template <class Array, class Value>
int edit(SSTask* task, std::int64_t id, Value* value) {
  if (task == nullptr) return SSStatusNoTask;
  if (id < 0 || id >= std::ssize(parameters)) return StatusBadArgument;
  // Null if the entry holds the other kind of array or none, so a real editor given an integer
  // field's identifier, or 0, ends in StatusBadArgument.
  const auto field = std::get_if<Array SSTask::*>(&parameters[id].field);
  if (field == nullptr) return StatusBadArgument;
  if (value == nullptr) return parameters[id].missing;
  // The inner star yields the member pointer from the table, which ->* then applies to the task.
  // Only the address is stored.
  task->** field = {value};
  return 0;
}

template <class Array, class Value>
void setIfGiven(Array& field, Value* value) {
  if (value != nullptr) field = {value};
}
}  // namespace

int __gakdSSNewTask(SSTask** task, const void* p, const void* n, const void* storage, const double* x,
                    const double* weights, const void* indices, std::uint32_t intWidthFlag) {
  return create(task, 1, p, n, storage, const_cast<double*>(x), const_cast<double*>(weights), indices, intWidthFlag);
}

int __gaksSSNewTask(SSTask** task, const void* p, const void* n, const void* storage, const float* x,
                    const float* weights, const void* indices, std::uint32_t intWidthFlag) {
  return create(task, 0, p, n, storage, const_cast<float*>(x), const_cast<float*>(weights), indices, intWidthFlag);
}

int __gakSSDeleteTask(SSTask** task) {
  if (task == nullptr || *task == nullptr) return SSStatusNoTask;
  core::release((*task)->basicWorkBuffer);
  // Runs before the record is released, since the function is handed the task and finds its state
  // there.
  if ((*task)->cleanupCount > 0) (*task)->cleanupFunction(*task);
  core::release(*task);
  return 0;
}

int __gakdSSEditTask(SSTask* task, std::int64_t id, double* value) { return edit<RealArray>(task, id, value); }
int __gaksSSEditTask(SSTask* task, std::int64_t id, float* value) { return edit<RealArray>(task, id, value); }
int __gakiSSEditTask(SSTask* task, std::int64_t id, const void* value) { return edit<IntegerArray>(task, id, value); }

// The editor's parameters bear the names of the fields, so one word serves as both member and
// argument.
#define SET(T, field) setIfGiven(task->field, field)
// SS_EACH puts commas between its results: they separate parameters in the signature, and are
// comma operators in the body.
#define EDITOR(name, T, ...)                                     \
  int name(SSTask* task, SS_EACH(SS_ARGUMENT, T, __VA_ARGS__)) { \
    if (task == nullptr) return SSStatusNoTask;                  \
    SS_EACH(SET, T, __VA_ARGS__);                                \
    return 0;                                                    \
  }
#define GROUP(name, ...)                          \
  EDITOR(__gakdSSEdit##name, double, __VA_ARGS__) \
  EDITOR(__gaksSSEdit##name, float, __VA_ARGS__)
#include "vs/ss/parameters.def"
