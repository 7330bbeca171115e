// Leaks of libraries that the leak checker is not to report, for tests that are built with it.
extern "C" const char* __lsan_default_suppressions();
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig\n"; }
