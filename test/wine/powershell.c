/*
 * powershell.exe, which Wine lacks, as far as the app and its tests ask it: the processes with their parents, command lines
 * and environments, `sleep`, and a command that is one program with its words.
 */
#define WIN32_LEAN_AND_MEAN
#include <windows.h>
#include <tlhelp32.h>
#include <winternl.h>
#include <stdio.h>
#include <stdlib.h>

static char out[98304];

/* Writes the command line of a process to `out`, and answers its length. */
static int command(DWORD id) {
  static wchar_t line[32768];
  PROCESS_BASIC_INFORMATION facts;
  char *parameters = 0;
  UNICODE_STRING where = {0};
  HANDLE process = OpenProcess(PROCESS_QUERY_INFORMATION | PROCESS_VM_READ, 0, id);
  if (!process || NtQueryInformationProcess(process, ProcessBasicInformation, &facts, sizeof facts, 0)) return 0;
  ReadProcessMemory(process, (char *)facts.PebBaseAddress + 0x20, &parameters, 8, 0);
  ReadProcessMemory(process, parameters + 0x70, &where, sizeof where, 0);
  ReadProcessMemory(process, where.Buffer, line, where.Length, 0);
  CloseHandle(process);
  return WideCharToMultiByte(CP_UTF8, 0, line, where.Length / 2, out, sizeof out, 0, 0);
}

/* Id, parent, start and name of each process, and the command line of Node programs, in ASCII. */
static int list(void) {
  PROCESSENTRY32W one = {sizeof one};
  HANDLE all = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
  for (BOOL is = Process32FirstW(all, &one); is; is = Process32NextW(all, &one)) {
    unsigned long long began = 0, other;
    HANDLE process = OpenProcess(PROCESS_QUERY_INFORMATION, 0, one.th32ProcessID);
    GetProcessTimes(process, (FILETIME *)&began, (FILETIME *)&other, (FILETIME *)&other, (FILETIME *)&other);
    CloseHandle(process);
    int length = wcsicmp(one.szExeFile, L"node.exe") ? 0 : command(one.th32ProcessID);
    for (int i = 0; i < length; i++) if (out[i] < ' ' || out[i] > '~') out[i] = '?';
    printf("%lu %lu %I64u %ls|%.*s\r\n", one.th32ProcessID, one.th32ParentProcessID, began, one.szExeFile, length, out);
  }
  return 0;
}

/* A command that is one program with its words. */
static int run(wchar_t *line) {
  STARTUPINFOW how = {sizeof how};
  PROCESS_INFORMATION made;
  DWORD status;
  if (!CreateProcessW(0, line, 0, 0, 1, 0, 0, 0, &how, &made)) return 1;
  WaitForSingleObject(made.hProcess, INFINITE);
  GetExitCodeProcess(made.hProcess, &status);
  return status;
}

/* Id and a text of each process, as hexadecimal bytes. */
static int texts(int size, int bytes, int text) {
  static unsigned char all[1 << 20];
  PROCESSENTRY32W one = {sizeof one};
  HANDLE list = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
  for (BOOL is = Process32FirstW(list, &one); is; is = Process32NextW(list, &one)) {
    PROCESS_BASIC_INFORMATION facts;
    char *parameters = 0, *from = 0;
    SIZE_T long_ = 0, read = 0;
    HANDLE process = OpenProcess(PROCESS_QUERY_INFORMATION | PROCESS_VM_READ, 0, one.th32ProcessID);
    if (!process) continue;
    if (!NtQueryInformationProcess(process, ProcessBasicInformation, &facts, sizeof facts, 0)) {
      ReadProcessMemory(process, (char *)facts.PebBaseAddress + 0x20, &parameters, 8, 0);
      ReadProcessMemory(process, parameters + size, &long_, bytes, 0);
      ReadProcessMemory(process, parameters + text, &from, 8, 0);
      ReadProcessMemory(process, from, all, long_ < sizeof all ? long_ : sizeof all, &read);
      printf("%lu ", one.th32ProcessID);
      for (SIZE_T i = 0; i < read; i++) printf("%02X", all[i]);
      printf("\r\n");
    }
    CloseHandle(process);
  }
  fflush(stdout);
  return size == 0x70 ? run(wcsdup(L"browsers.exe")) : 0;
}

int wmain(int count, wchar_t **words) {
  const wchar_t *asked = wcsstr(words[count - 1], L"ProcessId = ");
  const wchar_t *all = wcsstr(words[count - 1], L"[ProcessTexts]::Write(");
  int size, bytes, text;
  if (all && swscanf(all, L"[ProcessTexts]::Write(%d,%d,%d)", &size, &bytes, &text) == 3) return texts(size, bytes, text);
  if (wcsstr(words[count - 1], L"Get-CimInstance Win32_Process -Property")) return list();
  if (!asked && wcsncmp(words[count - 1], L"sleep ", 6) == 0) return Sleep(_wtoi(words[count - 1] + 6) * 1000), 0;
  if (!asked) return run(words[count - 1]);
  fwrite(out, 1, command(_wtoi(asked + 12)), stdout);
  return 0;
}
