/*
 * Builds the table of operations from the OPERATION rows of vm/operations.def, dropping its
 * PACKING rows.
 */
#include "tests/support/operations.hpp"

namespace {
constexpr Operation rows[] = {
#define OPERATION(t, Func, C, la, ha, ep, ...) {#t #Func, Class::C, {#la, #ha, #ep}},
#define PACKING(...)
#include "vm/operations.def"
};
}  // namespace

constinit const std::span<const Operation> operations = rows;
