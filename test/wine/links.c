/* Lets links.mjs call Linux itself, through a Node for Windows: Wine has no links. */
#include <windows.h>
typedef void *napi_env, *napi_value, *info;
static int (*napi_get_cb_info)(napi_env, info, size_t *, napi_value *, napi_value *, void **);
static int (*napi_get_value_int64)(napi_env, napi_value, long long *);
static int (*napi_get_buffer_info)(napi_env, napi_value, void **, size_t *);
static int (*napi_create_int64)(napi_env, long long, napi_value *);
static int (*napi_create_function)(napi_env, const char *, size_t, napi_value (*)(napi_env, info), void *, napi_value *);

static napi_value run(napi_env env, info about) {
  size_t count = 4, size;
  napi_value given[4], answer;
  long long number, words[3] = {0};
  napi_get_cb_info(env, about, &count, given, 0, 0);
  napi_get_value_int64(env, given[0], &number);
  for (size_t i = 1; i < count; i++)
    if (napi_get_buffer_info(env, given[i], (void **)&words[i - 1], &size)) napi_get_value_int64(env, given[i], &words[i - 1]);
  register long long a __asm__("rdi") = words[0], b __asm__("rsi") = words[1], c __asm__("rdx") = words[2];
  __asm__ volatile("syscall" : "+a"(number) : "r"(a), "r"(b), "r"(c) : "rcx", "r11", "memory");
  napi_create_int64(env, number, &answer);
  return answer;
}

__declspec(dllexport) napi_value napi_register_module_v1(napi_env env, napi_value exports) {
  napi_value made;
  HMODULE node = GetModuleHandleW(0); /* a release has another name */
  napi_get_cb_info = (void *)GetProcAddress(node, "napi_get_cb_info");
  napi_get_value_int64 = (void *)GetProcAddress(node, "napi_get_value_int64");
  napi_get_buffer_info = (void *)GetProcAddress(node, "napi_get_buffer_info");
  napi_create_int64 = (void *)GetProcAddress(node, "napi_create_int64");
  napi_create_function = (void *)GetProcAddress(node, "napi_create_function");
  napi_create_function(env, "syscall", 7, run, 0, &made);
  return made;
}
