import type { Admission } from "@quillmere/backend/backend.ts";
import { startTestBackend } from "@quillmere/backend/test-backend.ts";
import { fillHostedStore, tellStory } from "./fernhill.ts";
import { ada, PEOPLE } from "./people.ts";

/** Fernhill in the test's own process, answering as it answers Ada. */
export async function startFernhill() {
  const { backend, file, workspace, stop } = await startTestBackend({ clock: Date.now });
  fillHostedStore(file, tellStory(Date.now()), workspace);
  const members = PEOPLE.map(({ id, name }) => ({ principalId: id, name }));
  const reader: Admission = {
    file,
    workspace: { ...workspace, members },
    caller: { principalId: ada.id, name: ada.name, isAdmin: true },
  };
  return {
    answer: (path: string, input: unknown) => backend.perform(path, input, reader),
    stop,
  };
}
