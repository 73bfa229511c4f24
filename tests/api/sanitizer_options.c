/* For programs that load the library at run time. The leak checker guesses where such a library's
 * thread-local data lie, now and then wrongly, and then crashes at the end of the program. */
__attribute__((visibility("default"))) const char* __asan_default_options(void) {
  return "intercept_tls_get_addr=0";
}
