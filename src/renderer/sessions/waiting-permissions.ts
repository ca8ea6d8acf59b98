import { type AttentionPermission, AttentionQueue } from "@quillmere/schema/attention.ts";
import { permissionsIn } from "@quillmere/ui/home/home-model.ts";
import { isSame } from "@quillmere/ui/live/keep-rows.ts";
import { LiveRead } from "@quillmere/ui/live/live-read.ts";
import { slowerAtRest } from "@quillmere/ui/live/rest.ts";
import type { DesktopApi } from "../lib/procedures.ts";
import { sharedSource } from "../lib/shared-source.ts";

const FOCUSED_MS = 2_000;
const BLURRED_MS = 10_000;

const pace = slowerAtRest<unknown>((_, attention) =>
  attention === "focused" ? FOCUSED_MS : BLURRED_MS,
);

type Permissions = ReadonlyMap<string, AttentionPermission>;
const NONE: Permissions = new Map();

/** What the reader's sessions ask, by session: out of the attention queue. */
class WaitingPermissions {
  readonly #read: LiveRead<Permissions>;
  #permissions: Permissions = NONE;

  constructor(api: DesktopApi) {
    this.#read = new LiveRead(async () => readPermissions(api), { pace });
  }

  start = () => this.#read.start();
  stop = () => this.#read.stop();
  /** Reads now; a read that is out will do. */
  catchUp = () => this.#read.refresh();
  /** Reads anew, after an answer. */
  refresh = () => this.#read.reload();
  subscribe = (listener: () => void) => this.#read.subscribe(listener);

  /** The same map while nobody asks anything else. */
  getSnapshot = (): Permissions => {
    const { value = NONE } = this.#read.getSnapshot();
    if (!isSame([...value], [...this.#permissions])) this.#permissions = value;
    return this.#permissions;
  };
}

export const useWaitingPermissions = sharedSource(({ api }) => new WaitingPermissions(api));

/** Of a queue that breaks its record no part is shown. */
async function readPermissions(api: DesktopApi): Promise<Permissions> {
  const answer = await api.query("attention.queue", { scope: "mine", expandRunning: false });
  const queue = AttentionQueue.safeParse(answer).data;
  if (!queue) throw new Error("The queue came back in a shape this app does not read.");
  return permissionsIn(queue);
}
