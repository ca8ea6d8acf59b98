import { appTreatment } from "@quillmere/session-runtime/app-treatment.ts";
import type { SlashMenuEntry } from "@quillmere/session-runtime/slash-menu.ts";
import { type KeyboardEvent, useState } from "react";
import { isComposing } from "../keyboard/typing.ts";
import { slashMatches } from "./slash-rows.ts";

export interface SlashMenuOptions {
  entries: readonly SlashMenuEntry[];
  text: string;
  /** Puts another text into the box. */
  write: (text: string) => void;
  send: (text: string) => void;
}

/** The rows for what is typed, and the keys that go to them. */
export function useSlashMenu({ entries, text, write, send }: SlashMenuOptions) {
  const [chosen, setChosen] = useState({ text, row: 0 });
  const [closedOn, setClosedOn] = useState<string>();
  const rows = closedOn === text ? [] : slashMatches(entries, text);
  // Another text begins at the first row.
  const selected = chosen.text === text ? chosen.row : 0;
  const select = (row: number) =>
    setChosen({ text, row: Math.max(0, Math.min(row, rows.length - 1)) });
  const complete = ({ name }: SlashMenuEntry) => write(`/${name} `);

  /** Answers whether the menu took the key. */
  const takes = (event: KeyboardEvent): boolean => {
    const entry = rows[selected];
    if (!entry || isComposing(event)) return false;
    const isHeld = event.shiftKey || event.metaKey || event.ctrlKey;
    switch (event.key) {
      case "ArrowDown":
        select(selected + 1);
        return true;
      case "ArrowUp":
        select(selected - 1);
        return true;
      case "Escape":
        setClosedOn(text);
        return true;
      case "Tab":
        complete(entry);
        return true;
      case "Enter": {
        if (isHeld) return false;
        const command = `/${entry.name}`;
        if (!appTreatment(entry).runsHere || entry.args) complete(entry);
        // This menu is the list that it asks for.
        else if (entry.name === "help") write("/");
        else {
          write(command);
          setClosedOn(command);
          send(command);
        }
        return true;
      }
      default:
        return false;
    }
  };
  return { rows, selected, complete, takes };
}
