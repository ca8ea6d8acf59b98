import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { TextField } from "../../../controls/field.tsx";
import { isComposing } from "../../../keyboard/typing.ts";
import { useOnceFound } from "../../../live/use-once-found.ts";
import styles from "./included.module.css";
import { RefRow } from "./ref-row.tsx";
import { type LinkTarget, type RefChoice, type RefSearch, useRefSearch } from "./ref-search.ts";

export interface RefFinderProps {
  /** What the doc includes already, as it would be written into it. */
  excluded: ReadonlySet<string>;
  onPick: (target: LinkTarget) => Promise<void>;
  onCancel: () => void;
}

/** A small search for an issue or a session to link. */
export function RefFinder({ excluded, onPick, onCancel }: RefFinderProps) {
  const id = useId();
  const [query, setQuery] = useState("");
  const [active, setActive] = useState(0);
  const [isBusy, setBusy] = useState(false);
  const search = useRefSearch(query);
  const choices = search.choices.filter(({ insert }) => !excluded.has(insert));
  const current = Math.min(active, choices.length - 1);
  const field = useRef<HTMLDivElement>(null);
  useEffect(() => {
    field.current?.querySelector("input")?.focus();
  }, []);

  const pick = async (choice: RefChoice | undefined) => {
    if (!choice || isBusy) return;
    setBusy(true);
    await onPick(targetOf(choice));
    setBusy(false);
  };
  const linkFound = useOnceFound(query, search.isBusy, () => void pick(choices[0]));
  const press = (event: KeyboardEvent) => {
    if (isComposing(event)) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && choices.length > 0) setActive((current + step + choices.length) % choices.length);
    else if (event.key === "Enter" && search.isBusy && active === 0) linkFound(undefined);
    else if (event.key === "Enter") void pick(choices[current]);
    else if (event.key === "Escape") onCancel();
    else if (!step) return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <div ref={field} className={styles.finder}>
      <TextField
        label="Find an issue or a session to link"
        placeholder="Find an issue or a session"
        role="combobox"
        aria-expanded={choices.length > 0}
        aria-controls={id}
        aria-activedescendant={choices[current] && `${id}${current}`}
        value={query}
        onKeyDown={press}
        onValueChange={(next) => {
          setQuery(next);
          setActive(0);
        }}
      />
      {choices.length === 0 && <p className={styles.none}>{finderNote(query, search)}</p>}
      <div
        id={id}
        role="listbox"
        aria-label="Issues and sessions"
        tabIndex={-1}
        onMouseDown={(event) => event.preventDefault()}
      >
        {choices.map((choice, index) => (
          <RefRow
            key={choice.key}
            id={`${id}${index}`}
            choice={choice}
            isActive={index === current}
            onHover={() => setActive(index)}
            onPick={() => void pick(choice)}
          />
        ))}
      </div>
    </div>
  );
}

const targetOf = ({ kind, insert }: RefChoice): LinkTarget =>
  kind === "issue" ? { ref: insert } : { sessionId: insert.slice("session:".length) };

function finderNote(query: string, { isBusy, hasFailed }: RefSearch): string {
  if (!query.trim()) return "Type to find an issue or a session.";
  if (isBusy) return "Searching…";
  return hasFailed ? "Search isn't answering. Try again." : "No issue or session matches.";
}
