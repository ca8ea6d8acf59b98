import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { processesNaming } from "@quillmere/desktop-host/test-processes.ts";
import { expect, test } from "vitest";

const RUN = `
  import { spawn } from "node:child_process";
  import makeTestFolder from ${JSON.stringify(path.join(import.meta.dirname, "test-folder.ts"))};
  makeTestFolder();
  const writer = 'setInterval(() => fs.mkdirSync(process.env.TMPDIR + "/late", { recursive: true }))';
  spawn(process.execPath, ["--eval", writer], { detached: true, stdio: "ignore" });
  process.once("SIGTERM", () => process.exit());
`;

test.runIf(process.platform === "linux")(
  "an interrupted run leaves nothing, though a program that it started still writes",
  async () => {
    const folder = mkdtempSync(path.join(tmpdir(), "qm-runs-"));
    const env = { ...process.env, TMPDIR: folder };
    const run = spawn(process.execPath, ["--input-type=module", "--eval", RUN], { env });
    await expect
      .poll(() => readdirSync(folder).map((own) => existsSync(path.join(folder, own, "late"))))
      .toEqual([true]);
    run.kill();
    await once(run, "exit");
    expect(processesNaming(folder)).toEqual([]);
    expect(readdirSync(folder)).toEqual([]);
  },
);
