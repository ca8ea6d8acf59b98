/*
 * Wine's server now and then uses an object that it has just freed, when a program ends amid its network calls. It would
 * crash, and all programs hang. With this in place of free() what is freed stays as it is for a while.
 */
enum { KEPT = 1 << 16 };

void __libc_free(void *block);

void free(void *block) {
  static void *kept[KEPT];
  static unsigned next;
  void *oldest = kept[next % KEPT];
  kept[next++ % KEPT] = block;
  __libc_free(oldest);
}
