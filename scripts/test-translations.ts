import { rmSync } from "node:fs";
import type { TestProject } from "vitest/node";

/** Vitest keeps them in a folder of its own, and would leave it when a run is interrupted. */
export default function removeTranslations({ tmpDir }: TestProject): void {
  process.once("exit", () => rmSync(tmpDir, { recursive: true, force: true }));
}
