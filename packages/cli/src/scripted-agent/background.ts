import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { endTree } from "@quillmere/computer/programs/windows-processes.ts";
import { inShell } from "./in-shell.ts";
import type { Workplace } from "./tools.ts";

interface Job {
  description: string;
  shell: ChildProcess;
}

/** Commands that go on while the agent waits, told as Claude Code tells of them. */
export class Background {
  readonly #place: Workplace;
  readonly #tell: (record: object) => void;
  readonly #jobs = new Map<string, Job>();

  constructor(place: Workplace, tell: (record: object) => void) {
    this.#place = place;
    this.#tell = tell;
  }

  /** Answers the job's id. `onEnd` hears when it has ended by itself. */
  start(command: string, description: string, call: string, onEnd: () => void): string {
    const id = randomUUID().slice(0, 8);
    const { cwd, env } = this.#place;
    const [program, ...words] = inShell(command);
    const shell = spawn(program, words, { cwd, env, stdio: "ignore" });
    this.#jobs.set(id, { description, shell });
    this.#tellAll();
    this.#tell({ type: "system", subtype: "task_started", task_id: id, tool_use_id: call });
    shell.on("close", (status) => {
      if (!this.#jobs.has(id)) return;
      this.#end(id, status === 0 ? "completed" : "failed");
      onEnd();
    });
    return id;
  }

  /** Stops a job, without waking the agent as its own end would. */
  stop(id: string): void {
    const job = this.#jobs.get(id);
    if (!job) return;
    this.#end(id, "stopped");
    // Git's shell on Windows starts another one, which would go on.
    if (process.platform === "win32" && job.shell.pid) endTree(job.shell.pid);
    else job.shell.kill();
  }

  stopAll(): void {
    for (const id of [...this.#jobs.keys()]) this.stop(id);
  }

  #end(id: string, status: "completed" | "failed" | "stopped"): void {
    this.#jobs.delete(id);
    this.#tell({ type: "system", subtype: "task_notification", task_id: id, status });
    this.#tellAll();
  }

  #tellAll(): void {
    const tasks = [...this.#jobs].map(([task_id, { description }]) => ({
      task_id,
      task_type: "local_bash",
      description,
    }));
    this.#tell({ type: "system", subtype: "background_tasks_changed", tasks });
  }
}
