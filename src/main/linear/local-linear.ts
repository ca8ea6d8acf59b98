import {
  type IntegrationStatusRow,
  localIntegrationsCall,
} from "@quillmere/api-client/daemon-actions.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { LocalLinearView } from "@quillmere/schema/bridge/linear.ts";
import type { ActionResult } from "../../shared/channels.ts";

type LinearResult = ActionResult<{ view: LocalLinearView }>;

const NOT_CONNECTED: LocalLinearView = {
  connected: false,
  account: null,
  needsReconnect: false,
  lastSuccessAt: null,
  lastError: null,
};

/** Linear on this computer: the daemon keeps the person's key and talks to Linear. */
export class LocalLinear {
  readonly #env: Environment;

  constructor({ env }: { env: Environment }) {
    this.#env = env;
  }

  status(): Promise<LinearResult> {
    return this.#after(async () => {});
  }

  async connect(key: unknown): Promise<LinearResult> {
    const credential = typeof key === "string" ? key.trim() : "";
    if (credential === "") return { ok: false, message: "Paste a Linear API key first." };
    return this.#after(() =>
      localIntegrationsCall("connect", { provider: "linear", credential }, { env: this.#env }),
    );
  }

  disconnect(): Promise<LinearResult> {
    return this.#after(() =>
      localIntegrationsCall("disconnect", { id: "linear" }, { env: this.#env }),
    );
  }

  /** How the connection stands after a change. */
  async #after(change: () => Promise<unknown>): Promise<LinearResult> {
    try {
      await change();
      const rows = await localIntegrationsCall("status", {}, { env: this.#env });
      const linear = rows.find(({ id }) => id === "linear");
      return { ok: true, view: linear ? viewOf(linear) : NOT_CONNECTED };
    } catch (error) {
      return { ok: false, message: sentenceOf(error) };
    }
  }
}

function viewOf(row: IntegrationStatusRow): LocalLinearView {
  const { connected, account, needsReconnect, lastSuccessAt, lastError } = row;
  return { connected, account: account?.name ?? null, needsReconnect, lastSuccessAt, lastError };
}

function sentenceOf(error: unknown): string {
  const message = error instanceof Error ? error.message : "";
  return /rejected the credential/i.test(message)
    ? "Linear refused that key. Check it and paste it again."
    : message || "Linear could not be reached.";
}
