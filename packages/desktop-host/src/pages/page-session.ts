import type { DevToolsSession } from "../browser/devtools.ts";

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
  hear(text: string, from: World): void;
}

/** One world of the top frame in one document. */
export interface World {
  /**
   * Calls a function, given as source text, and answers what it answers (awaited). Rejects when
   * it throws or when the document is gone.
   */
  call<Answer = unknown>(source: string, ...values: unknown[]): Promise<Answer>;
}

/** One page that the host is attached to. */
export class PageSession {
  readonly targetId: string;
  readonly devtools: DevToolsSession;
  /** Empty before the first document. */
  url = "";
  /** The top frame's worlds in its present document, by name. */
  readonly #worlds = new Map<string, PageWorld>();

  constructor(targetId: string, devtools: DevToolsSession) {
    this.targetId = targetId;
    this.devtools = devtools;
    devtools.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === targetId) this.url = frame.url + (frame.urlFragment ?? "");
    });
    devtools.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === targetId) this.url = url;
    });
    devtools.on("Runtime.executionContextCreated", ({ context }) => {
      // The top frame has the page's own id.
      if (context.auxData?.frameId !== targetId) return;
      const world = context.auxData.isDefault ? PAGE_WORLD : context.name;
      this.#worlds.set(world, new PageWorld(devtools, context));
    });
    devtools.on("Runtime.executionContextDestroyed", ({ executionContextUniqueId }) => {
      for (const [name, world] of this.#worlds) {
        if (world.uniqueId === executionContextUniqueId) this.#worlds.delete(name);
      }
    });
    devtools.on("Runtime.executionContextsCleared", () => this.#worlds.clear());
    // Before any script is added: the page's first document is an empty one, in which each would run
    // for nothing while the real one waits.
    this.#prepare([devtools.send("Runtime.enable")]);
  }

  /** Before `resume`. The script then runs in every document that the page ever shows. */
  addScript({ world, source, binding, hear }: WorldScript): void {
    this.devtools.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const from = this.#worlds.get(world);
      if (name === binding && from?.id === executionContextId) hear(payload, from);
    });
    const isPages = world === PAGE_WORLD;
    this.#prepare([
      this.devtools.send("Runtime.addBinding", {
        name: binding,
        ...(isPages ? {} : { executionContextName: world }),
      }),
      this.devtools.send("Page.addScriptToEvaluateOnNewDocument", {
        source,
        ...(isPages ? {} : { worldName: world }),
      }),
    ]);
  }

  /** Lets a new page begin. */
  resume(): void {
    this.#prepare([
      this.devtools.send("Page.enable"),
      // Else the browser reads a page's whole script once more for each place that makes an error.
      this.devtools.send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
      this.devtools.send("Runtime.runIfWaitingForDebugger"),
    ]);
  }

  /** The browser keeps the order of commands. They fail only when the page is gone already. */
  #prepare(commands: Promise<unknown>[]): void {
    Promise.all(commands).catch(() => {});
  }

  /** Calls a function in a world of the present document; see `World`. */
  async call<Answer = unknown>(
    world: string,
    source: string,
    ...values: unknown[]
  ): Promise<Answer> {
    const present = this.#worlds.get(world);
    if (!present) throw new Error("The page has no document.");
    return present.call(source, ...values);
  }
}

class PageWorld implements World {
  readonly id: number;
  readonly uniqueId: string;
  readonly #devtools: DevToolsSession;

  constructor(devtools: DevToolsSession, context: { id: number; uniqueId: string }) {
    this.#devtools = devtools;
    this.id = context.id;
    this.uniqueId = context.uniqueId;
  }

  async call<Answer = unknown>(source: string, ...values: unknown[]): Promise<Answer> {
    const { result, exceptionDetails } = await this.#devtools.send("Runtime.callFunctionOn", {
      functionDeclaration: source,
      arguments: values.map((value) => ({ value })),
      uniqueContextId: this.uniqueId,
      returnByValue: true,
      awaitPromise: true,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }
}
