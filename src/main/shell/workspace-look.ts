import { z } from "zod";
import type { Backend } from "../../shared/shell-state.ts";

export interface WorkspaceLook {
  name: string | null;
  imageUrl: string | null;
}

const Profile = z.object({
  name: z.string().nullable().catch(null),
  imageUrl: z
    .url({ protocol: /^https$/ })
    .nullable()
    .catch(null),
  chosen: z.boolean().optional().catch(undefined),
});

/** How the switcher shows a workspace. Local seeds one with a name that nobody picked. */
export function workspaceLook(profile: unknown, backend: Backend): WorkspaceLook {
  const read = Profile.safeParse(profile).data;
  const isSeeded = backend === "local" && read?.chosen === false;
  return { name: isSeeded ? null : (read?.name ?? null), imageUrl: read?.imageUrl ?? null };
}
