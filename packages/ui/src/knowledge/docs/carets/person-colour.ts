import type { CSSProperties } from "react";
import { personHue, personSwatch } from "../../../marks/people.ts";

/** How long a name shows after its caret moved. */
export const NAME_MS = 2_500;

interface CaretColours {
  "--who": string;
  "--who-ink": string;
}

/** A person's colours as the variables of a caret's style: by the name, the same on every surface. */
export function caretColours(label: string): CSSProperties & CaretColours {
  const { ground, ink } = personSwatch(personHue(label));
  return { "--who": ground, "--who-ink": ink };
}
