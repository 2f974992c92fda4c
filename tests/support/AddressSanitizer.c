/* The sanitizer does not notice that a cancelled thread unwinds its stack, and would report the marks of the
   old frames as overflows. With this option, frames leave no marks on the stack, because they are in the
   sanitizer's own memory. */
__attribute__((visibility("default"))) const char* __asan_default_options(void)
{
    return "detect_stack_use_after_return=1";
}
