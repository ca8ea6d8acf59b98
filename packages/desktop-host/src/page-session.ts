import type { DevToolsSession } from "./devtools.ts";

/** The page's own world, where its scripts run. */
export const PAGE_WORLD = "";

export interface WorldScript {
  /** `PAGE_WORLD`, or the name of a world that the page cannot reach. */
  world: string;
  /** Runs in every new document of the page before the page's first script, in frames too. */
  source: string;
  /** The global function through which the script sends texts to the host. */
  binding: string;
  /** Gets those texts, but only from the page's top frame. */
  hear(text: string): void;
}

/** One page that the host is attached to. */
export class PageSession {
  readonly targetId: string;
  readonly devtools: DevToolsSession;
  /** The top frame's worlds in its present document, by name. */
  readonly #contexts = new Map<string, { id: number; uniqueId: string }>();

  constructor(targetId: string, devtools: DevToolsSession) {
    this.targetId = targetId;
    this.devtools = devtools;
    devtools.on("Runtime.executionContextCreated", ({ context }) => {
      // The top frame has the page's own id.
      if (context.auxData?.frameId !== targetId) return;
      const world = context.auxData.isDefault ? PAGE_WORLD : context.name;
      this.#contexts.set(world, { id: context.id, uniqueId: context.uniqueId });
    });
    devtools.on("Runtime.executionContextDestroyed", ({ executionContextUniqueId }) => {
      for (const [world, context] of this.#contexts) {
        if (context.uniqueId === executionContextUniqueId) this.#contexts.delete(world);
      }
    });
    devtools.on("Runtime.executionContextsCleared", () => this.#contexts.clear());
  }

  /** Lets a new page begin. The scripts added before go first. */
  async resume(): Promise<void> {
    await Promise.all([
      this.devtools.send("Page.enable"),
      this.devtools.send("Runtime.enable"),
      this.devtools.send("Runtime.runIfWaitingForDebugger"),
    ]);
  }

  /** For a page that has not begun: call it before `resume`, there is no need to wait between. */
  async addScript({ world, source, binding, hear }: WorldScript): Promise<void> {
    this.devtools.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name !== binding) return;
      if (this.#contexts.get(world)?.id === executionContextId) hear(payload);
    });
    const named = world === PAGE_WORLD ? {} : { executionContextName: world };
    await Promise.all([
      this.devtools.send("Runtime.addBinding", { name: binding, ...named }),
      this.devtools.send("Page.addScriptToEvaluateOnNewDocument", {
        source,
        ...(world === PAGE_WORLD ? {} : { worldName: world }),
      }),
    ]);
  }

  /**
   * Calls a function, given as source text, in a world of the top frame and answers what it
   * answers (awaited). Rejects when it throws or when the document is gone.
   */
  async call(world: string, source: string, ...values: unknown[]): Promise<unknown> {
    const context = this.#contexts.get(world);
    if (!context) throw new Error("The page has no document.");
    const { result, exceptionDetails } = await this.devtools.send("Runtime.callFunctionOn", {
      functionDeclaration: source,
      arguments: values.map((value) => ({ value })),
      uniqueContextId: context.uniqueId,
      returnByValue: true,
      awaitPromise: true,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }
}
