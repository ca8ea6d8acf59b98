import { configDefaults, defineConfig } from "vitest/config";

/** Their files leave nothing behind that another one could see, and most take no time. */
const PURE = ["packages/{brand,brief,changes,mentions,schema,session-runtime}/**/*.test.ts"];

export default defineConfig({
  test: {
    // Tests that start real processes pass in seconds, but a busy machine can make them wait.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    // Dates and numbers read the same wherever the tests run.
    env: { LC_ALL: "C.UTF-8" },
    projects: [
      { extends: true, test: { name: "pure", include: PURE, isolate: false } },
      {
        extends: true,
        test: {
          name: "all else",
          exclude: [...configDefaults.exclude, ...PURE],
          globalSetup: "scripts/test-folder.ts",
          setupFiles: "scripts/test-patience.ts",
        },
      },
    ],
  },
});
