// The four libraries as a host finds them: they load by path, export every function by name, and unload.
#include <gtest/gtest.h>

#include "common/platform.h"

namespace qxhr {
namespace {

// The library names differ by pointer width, so a 32-bit build of this test looks for the 32-bit
// files.
constexpr bool k64 = sizeof(void*) == 8;

TEST(Libraries, LoadExportAndUnload) {
  struct Case {
    const char* file;
    std::vector<const char*> exports;
  };
  for (const Case& c : {
           Case{k64 ? "QXHR64_KG39.so" : "QXHR32_KG39.so",
                {"QXHR_CreateInstance", "QXHR_StartPage", "QXHR_PrvReqResourece", "QXHR_GetNozzleNoIA"}},
           Case{k64 ? "QXHR64_HT39.so" : "QXHR32_HT39.so", {"HTIF_Initialize", "HTIF_GetDoubleGammaOrg"}},
           Case{k64 ? "QXHR64_NM39.so" : "QXHR32_NM39.so", {"NMIF_Initialize", "NMIF_Flush"}},
           Case{k64 ? "libqxvl011.so" : "libqxvl011w32.so", {"VlCreateInstance", "VlEndRepeatMode"}},
       }) {
    SCOPED_TRACE(c.file);
    const std::string path = std::string(QXHR_LIB_DIR) + "/" + c.file;
    SharedLibrary library;
    ASSERT_TRUE(library.Open(path));
    for (const char* name : c.exports) EXPECT_NE(library.Find(name), nullptr) << name;
    // These three names have to stay hidden in each of the libraries. The mangled one is a C++
    // function, qxhr::NativePath, that takes a string_view.
    EXPECT_EQ(library.Find("_ZN4qxhr10NativePathESt17basic_string_viewIcSt11char_traitsIcEE"), nullptr);
    EXPECT_EQ(library.Find("CMM_OpenProfile"), nullptr);
    EXPECT_EQ(library.Find("LutAdj_Create"), nullptr);
    library.Close();
    // A second object opens the same path once the first has closed it, so a library that can't be
    // loaded again after its unloading fails here.
    SharedLibrary again;
    EXPECT_TRUE(again.Open(path));
  }
}

}  // namespace
}  // namespace qxhr
