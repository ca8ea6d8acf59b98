/*
 * git.exe, sh.exe, tar.exe and chrome.exe: hands its words, folder, environment and input to bridge.mjs, which runs
 * this system's own program, and brings back what that one writes.
 */
#define WIN32_LEAN_AND_MEAN
#include <winsock2.h>
#include <windows.h>
#include <io.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static SOCKET s;
/* The standard ones; for a browser, the pipes that its --remote-debugging-pipe names. */
static HANDLE in, out;

static void all(const void *data, int size) {
  for (const char *at = data; size > 0;) {
    int sent = send(s, at, size, 0);
    if (sent <= 0) ExitProcess(126);
    at += sent;
    size -= sent;
  }
}

static int got(void *data, int size) {
  for (char *at = data; size > 0;) {
    int read = recv(s, at, size, 0);
    if (read <= 0) return 0;
    at += read;
    size -= read;
  }
  return 1;
}

/* 0: a text of the start; 1: input; 2: the input's end */
static void part(char kind, const void *data, unsigned size) {
  char head[5] = {kind};
  memcpy(head + 1, &size, 4);
  all(head, 5);
  all(data, size);
}

static void text(const wchar_t *wide) {
  int size = WideCharToMultiByte(CP_UTF8, 0, wide, -1, 0, 0, 0, 0);
  char *utf8 = malloc(size);
  WideCharToMultiByte(CP_UTF8, 0, wide, -1, utf8, size, 0, 0);
  part(0, utf8, size - 1);
  free(utf8);
}

static DWORD WINAPI input(void *unused) {
  static char buffer[65536];
  DWORD size;
  while (ReadFile(in, buffer, sizeof buffer, &size, 0) && size > 0) part(1, buffer, size);
  part(2, "", 0);
  return 0;
}

/* Where bridge.mjs listens. */
static int port(void) {
  int number = 0;
  FILE *file = fopen("C:\\windows\\bridge-port", "r");
  if (file && fscanf(file, "%d", &number) == 1) fclose(file);
  return number;
}

int wmain(int count, wchar_t **words) {
  WSADATA data;
  struct sockaddr_in server = {0};
  wchar_t path[4096];
  WSAStartup(MAKEWORD(2, 2), &data);
  server.sin_family = AF_INET;
  server.sin_port = htons(port());
  server.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  s = socket(AF_INET, SOCK_STREAM, 0);
  if (connect(s, (struct sockaddr *)&server, sizeof server)) return 127;
  GetModuleFileNameW(0, path, 4096);
  int isBrowser = wcsstr(path, L"chrome") != 0;
  in = isBrowser ? (HANDLE)_get_osfhandle(3) : GetStdHandle(STD_INPUT_HANDLE);
  out = isBrowser ? (HANDLE)_get_osfhandle(4) : GetStdHandle(STD_OUTPUT_HANDLE);
  text(wcsrchr(path, L'\\') + 1);
  GetCurrentDirectoryW(4096, path);
  text(path);
  for (int i = 1; i < count; i++) text(words[i]);
  text(L"\x01");
  for (wchar_t *v = GetEnvironmentStringsW(); *v; v += wcslen(v) + 1) text(v);
  text(L"\x02");
  CreateThread(0, 0, input, 0, 0, 0);
  for (;;) {
    char head[5];
    unsigned size;
    DWORD written;
    if (!got(head, 5)) return 125;
    memcpy(&size, head + 1, 4);
    if (head[0] == 3) ExitProcess(size);
    char *bytes = malloc(size + 1);
    if (!got(bytes, size)) return 125;
    HANDLE to = head[0] == 1 ? out : GetStdHandle(STD_ERROR_HANDLE);
    for (unsigned at = 0; at < size; at += written)
      if (!WriteFile(to, bytes + at, size - at, &written, 0)) break;
    free(bytes);
  }
}
