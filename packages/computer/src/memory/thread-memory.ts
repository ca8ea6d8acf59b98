/**
 * In the environment of a program with many threads that runs all day. GNU's C library would else keep
 * for each of them what it has freed, up to tens of megabytes. Other systems pass it by.
 */
export const THREAD_MEMORY = { MALLOC_ARENA_MAX: "2", MALLOC_MMAP_THRESHOLD_: "131072" };

/**
 * Of Node, before the script of such a program, in megabytes. Each thread would else hold up to 32 MB
 * of garbage at rest; capturing large sessions takes some more processor time for it. With less from
 * the start, each thread would collect garbage all the time while it loads its modules.
 */
export const YOUNG_MEMORY = ["--max-semi-space-size=4", "--min-semi-space-size=4"];
