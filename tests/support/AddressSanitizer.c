/* A cancelled thread unwinds without telling the sanitizer, which then takes what is left of the old frames'
   marks for overflows. Frames in the sanitizer's own memory leave no marks on the stack. */
__attribute__((visibility("default"))) const char* __asan_default_options(void)
{
    return "detect_stack_use_after_return=1";
}
