// Dispatch tables, cost tables and entry stubs of every operation, and what the library exports.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstdio>
#include <regex>
#include <set>

#include "tests/support/operations.hpp"

namespace {
/// An operation in one of its forms, with its own dispatch table, costs and four stubs.
struct Form {
  std::string name;  // as in "sExpI"
  // In the order of the slots: LA, HA, EP. One kernel may fill several of them.
  std::array<std::string, 3> kernels;
  bool isPacking;

  std::string kernelSymbol(int slot) const { return "ozt_tup_kernel_" + name + "_" + kernels[slot]; }
  AnyKernel* table() const { return static_cast<AnyKernel*>(librarySymbol("ozt_tup_kernel_" + name + "_ttab")); }
  static const float* costs(const std::string& name) {
    return static_cast<float*>(librarySymbol("ozt_tup_kernel_" + name + "_ctab"));
  }
  /// By slot; the fourth is a second name of the HA stub.
  std::string stubSymbol(int i) const {
    // Names that begin with s or c take the first set of suffixes, the others the second. With i =
    // 0, "sExpI" gives "_tupsExpI_21".
    const char* const single[] = {"_21", "", "_11", "_HA"};
    const char* const twice[] = {"_50", "", "_26", "_HA"};
    return "_tup" + name + (name[0] == 's' || name[0] == 'c' ? single : twice)[i];
  }
};

const std::vector<Form> forms = {
#define FORM(name, packing, la, ha, ep, ...) {name, {#la, #ha, #ep}, packing},
#define OPERATION(t, Func, C, ...) FORM(#t #Func, false, __VA_ARGS__) FORM(#t #Func "I", false, __VA_ARGS__)
#define PACKING(t, Func, C, ...) FORM(#t #Func, true, __VA_ARGS__)
#include "vm/operations.def"
#undef PACKING
#undef OPERATION
#undef FORM
};

// Reads the third and fourth characters of a kernel's name; whatever is neither LA nor HA counts
// as EP. This can differ from the slot the kernel is listed in, because slots may share a kernel.
int slotOf(const std::string& kernel) {
  return kernel.substr(2, 2) == "LA" ? LA : kernel.substr(2, 2) == "HA" ? HA : EP;
}
}  // namespace

TEST(Tables, NameTheKernelsAndTheirCosts) {
  for (const Form& form : forms) {
    SCOPED_TRACE(form.name);
    const float* cost = Form::costs(form.name);
    // This has to stop the test, since the lines below read through both pointers.
    ASSERT_TRUE(form.table() != nullptr && cost != nullptr);
    for (int slot = 0; slot < 3; ++slot)
      EXPECT_EQ(reinterpret_cast<void*>(form.table()[slot]), librarySymbol(form.kernelSymbol(slot)));
    // Callers weigh the accuracies by their costs.
    const auto& [la, ha, ep] = form.kernels;
    // EP may cost no more than LA, and LA no more than HA. Two costs are equal exactly when the
    // two slots hold the same kernel, so a change to one table must be matched in the other.
    EXPECT_TRUE(0 < cost[EP] && cost[EP] <= cost[LA] && cost[LA] <= cost[HA]);
    EXPECT_EQ(la == ha, cost[LA] == cost[HA]);
    EXPECT_EQ(la == ep, cost[LA] == cost[EP]);
  }
}

namespace {
/// Kernels that tell which of them was reached, and with what.
struct Arrival {
  // Stays -1 until a probe is reached.
  int slot = -1;
  std::array<long, 7> integers;
  std::array<double, 8> scalars;
} arrival;

// Under the System V x86-64 convention the first six integers and the eight doubles travel in
// registers and g, the seventh integer, on the stack. A stub that disturbs either shows up in what
// is recorded.
template <int slot>
void probe(long a, long b, long c, long d, long e, long f, double s, double t, double u, double v, double w, double x,
           double y, double z, long g) {
  arrival = {slot, {a, b, c, d, e, f, g}, {s, t, u, v, w, x, y, z}};
}

/// The dispatch tables are ordinary data: for as long as this lives, one leads to probes.
class Probes {
 public:
  explicit Probes(AnyKernel* table) : table(table) {
    // The old entries must be saved before they are overwritten, as the destructor copies them
    // back.
    std::copy_n(table, 3, kernels);
    const AnyKernel probes[] = {reinterpret_cast<AnyKernel>(probe<0>), reinterpret_cast<AnyKernel>(probe<1>),
                                reinterpret_cast<AnyKernel>(probe<2>)};
    std::copy_n(probes, 3, table);
    // Clears what an earlier stub left, so that an old arrival can't pass for a new one.
    arrival = {};
  }
  // Runs at the end of the scope. The object therefore needs a name: a temporary would restore the
  // table before the stub is called.
  ~Probes() { std::copy_n(kernels, 3, table); }

 private:
  AnyKernel* table;
  AnyKernel kernels[3];
};
}  // namespace

TEST(Stubs, ReachTheirSlotsWithTheCallersArguments) {
  for (const Form& form : forms)
    for (int i = 0; i < 4; ++i) {
      const std::string name = form.stubSymbol(i);
      // Borrows the probes' own signature, so the call passes its arguments just as a probe
      // expects them.
      const auto stub = reinterpret_cast<decltype(probe<0>)*>(librarySymbol(name));
      ASSERT_NE(stub, nullptr) << name;
      const Probes probes(form.table());
      // The integers all differ, as do the doubles, so a swapped or lost argument is noticed. The
      // 55 is what a packing stub must replace.
      stub(1, 2, 3, 4, 55, 6, .1, .2, .3, .4, .5, .6, .7, .8, 7);
      // Stubs 0 to 2 lead to the slot of the same number. For i = 3 the sum is 0 + 1, the slot of
      // HA.
      EXPECT_EQ(arrival.slot, i % 3 + (i == 3 ? 1 : 0)) << name;
      // Packing gets the width of its integers.
      EXPECT_THAT(arrival.integers, testing::ElementsAre(1, 2, 3, 4, form.isPacking ? 1 : 55, 6, 7)) << name;
      EXPECT_THAT(arrival.scalars, testing::ElementsAre(.1, .2, .3, .4, .5, .6, .7, .8)) << name;
    }
}

TEST(StridedKernels, GoOnInTheirUnitStrideTwins) {
  for (const Operation& operation : operations) {
    for (const Accuracy accuracy : accuracies) {
      const std::string kernel(operation.kernels[accuracy]);
      if (operation.isComplex() && kernel.starts_with("EX")) continue;
      const Probes probes(const_cast<AnyKernel*>(operation.table()));
      // A count of zero with no arrays is enough, because the kernel is expected to go on through
      // the table even then.
      callStrided(operation.entry(accuracy, true), 0, {});
      // The slot follows from the kernel's name and not from the accuracy asked for: a kernel
      // shared by several slots goes on in the one it is named after.
      EXPECT_EQ(arrival.slot, slotOf(kernel)) << operation.name << kernel;
    }
  }
}

TEST(Library, ExportsItsInterfaceAndNothingElse) {
  // Each exported name is struck off this set as it is found. What is left at the end is missing
  // from the library.
  std::set<std::string> expected = {
      "dll_cpu_version",
      "ozt_tup_kernel_GetTTableIndex",
      "ozt_tup_kernel_GetTTableIndexM",
      "ozt_tup_kernel_ReadEnvVarMode",
  };
  for (const std::string service :
       {"GetMode", "SetMode", "GetErrStatus", "SetErrStatus", "ClearErrStatus", "GetErrorCallBack", "SetErrorCallBack",
        "ClearErrorCallBack", "SetInterfInputVectorPointer"})
    expected.insert({"ozt_tup_kernel_" + service, "_tup" + service});
  for (const std::string type : {"h", "s", "d", "c", "z"})
    expected.insert({"ozt_tup_kernel_" + type + "Error", "ozt_tup_kernel_" + type + "ErrorI"});
  // Functions of single numbers, and the tables and constants beside them.
  for (const std::string function :
       {"sinl",   "cosl",  "sincosl", "tanl",  "sinhl",  "coshl",  "sinhcoshl", "tanhl",  "expl",   "logl",
        "log1pl", "sqrtl", "asinl",   "acosl", "atanl",  "atan2l", "asinhl",    "acoshl", "atanhl", "fabsl",
        "_sabs",  "_dabs", "cexp",    "clog",  "clog10", "cpow",   "csqrt",     "csin",   "ccos",   "ctan",
        "csinh",  "ccosh", "ctanh",   "casin", "cacos",  "catan",  "casinh",    "cacosh", "catanh"})
    expected.insert("ozt_tup_kernel_" + function + "_scalar");
  expected.insert({"ozt_tup_kernel_reduce_pi04l", "ozt_tup_kernel_dtanh_callout", "ozt_tup_kernel_stanh_callout"});
  for (const std::string table : {"rcp_table_256", "double_rcp_table_256", "log_table_256", "logl_table_256",
                                  "expl_table_256", "atanl_table_128"})
    expected.insert("ozt_tup_core_" + table);
  for (const std::string constant : {"zero", "pos_infinity", "neg_infinity"})
    expected.insert("ozt_tup_constant_double_" + constant);
  for (const Form& form : forms) {
    expected.insert({"ozt_tup_kernel_" + form.name + "_ttab", "ozt_tup_kernel_" + form.name + "_ctab"});
    for (int i = 0; i < 4; ++i) expected.insert(form.stubSymbol(i));
    // A kernel that fills several slots is inserted repeatedly but kept once, as it is exported
    // once.
    for (int slot = 0; slot < 3; ++slot) expected.insert(form.kernelSymbol(slot));
  }

  Dl_info library;
  // The address of one known symbol leads to the path of the library that was really loaded, which
  // nm then reads.
  ASSERT_NE(dladdr(librarySymbol("dll_cpu_version"), &library), 0);
  FILE* list = popen((std::string("nm -D --defined-only --format=just-symbols ") + library.dli_fname).c_str(), "r");
  // Statistics, random numbers and splines.
  const std::regex others("_?_gak.*|ozt_(gak|df|dft)_.*|ozt_blas4tup_.*|[sd]d(ttrf|tsv|ttrs)b_4dfl");
  // A line of 199 characters or more would arrive in pieces and be reported as unknown symbols.
  for (char line[200]; std::fgets(line, sizeof line, list) != nullptr;) {
    const std::string symbol(line, std::strcspn(line, "\n"));
    // The erase returns 1 for an expected name and removes it, so a name listed twice would fail.
    // The pattern has to match the whole symbol.
    EXPECT_TRUE(expected.erase(symbol) == 1 || std::regex_match(symbol, others)) << symbol << " isn't part of it";
  }
  pclose(list);
  EXPECT_THAT(expected, testing::IsEmpty());
}
