import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import { X } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, useId } from "react";
import { KeyLegend } from "../controls/key-legend.tsx";
import { PlainButton } from "../controls/plain-button.tsx";
import { Modal } from "../dialogs/modal.tsx";
import { usePlatform } from "../keyboard/shortcut.tsx";
import { formatShortcut } from "../keyboard/shortcuts.ts";
import { isComposing } from "../keyboard/typing.ts";
import { useOnceFound } from "../live/use-once-found.ts";
import { ThemedMark } from "../marks/themed-mark.tsx";
import styles from "./command-palette.module.css";
import { PaletteList, rowElementId } from "./palette-list.tsx";
import {
  type PaletteContent,
  type PaletteRow,
  paletteSections,
  paletteStatus,
} from "./palette-rows.ts";
import { nextKind, type PaletteKind, TYPE_LABEL } from "./search-hits.ts";
import { useCursor } from "./use-cursor.ts";

export interface CommandPaletteProps extends PaletteContent {
  onQuery: (query: string) => void;
  onKind: (kind: PaletteKind | undefined) => void;
  onHit: (hit: SearchHit, newTab: boolean) => void;
  onClose: () => void;
  /** The keys that open the assistant, as the reader's keyboard labels them. */
  assistantKeys: string;
}

/** One field that searches everything and offers what can be done. Draw it only while it is open. */
export function CommandPalette(props: CommandPaletteProps) {
  const { query, kind, answer, error, onQuery, onKind, onHit, onClose } = props;
  const listId = useId();
  const sections = paletteSections(props);
  const rows = sections.flatMap((section) => section.rows);
  const [at, moveTo] = useCursor([query, kind, answer]);
  const current = rows[at] ?? rows[0];

  const choose = (row: PaletteRow, { metaKey, ctrlKey }: KeyboardEvent | MouseEvent) => {
    const newTab = metaKey || ctrlKey;
    if ("hit" in row) onHit(row.hit, newTab);
    else row.item.run(newTab);
  };
  const words = query.trim();
  const isBehind = words !== "" && answer?.query !== words && !error;
  const openFound = useOnceFound(words, isBehind, (event: KeyboardEvent) => {
    if (current && !error) choose(current, event);
  });
  const enter = (event: KeyboardEvent) => {
    const isNamed = current && "item" in current && current.item.lead;
    if (isBehind && at === 0 && !isNamed) openFound(event);
    else if (current) choose(current, event);
  };
  const step = (places: 1 | -1) => {
    const next = rows.at((at + places) % rows.length);
    if (!next) return;
    moveTo(rows.indexOf(next));
    document.getElementById(rowElementId(listId, next))?.scrollIntoView({ block: "nearest" });
  };
  const press = (event: KeyboardEvent) => {
    const keys = new Map([
      ["ArrowDown", () => step(1)],
      ["ArrowUp", () => step(-1)],
      ["Enter", () => enter(event)],
      ["Tab", () => onKind(nextKind(kind, event.shiftKey ? -1 : 1))],
    ]);
    if (query === "" && kind) keys.set("Backspace", () => onKind(undefined));
    const named = props.items.find(({ isPressed }) => isPressed?.(event.nativeEvent));
    const run = keys.get(event.key) ?? (named && (() => named.run(false)));
    if (!run || isComposing(event)) return;
    event.preventDefault();
    event.stopPropagation();
    run();
  };

  return (
    <Modal label="Search or jump to" width={640} testId="palette" onClose={onClose}>
      <div className={styles.palette}>
        <div className={styles.top}>
          <ThemedMark size={18} />
          {kind && <KindChip kind={kind} onRemove={() => onKind(undefined)} />}
          <input
            role="combobox"
            aria-expanded="true"
            aria-controls={listId}
            aria-activedescendant={current && rowElementId(listId, current)}
            aria-label="Search or jump to"
            placeholder="Search or jump to"
            spellCheck={false}
            autoComplete="off"
            value={query}
            onChange={(event) => onQuery(event.target.value)}
            onKeyDown={press}
          />
          <kbd className={styles.cap}>esc</kbd>
        </div>
        <div className={styles.list}>
          <PaletteStatus {...props} />
          <PaletteList
            id={listId}
            sections={sections}
            current={current}
            onPoint={(row) => moveTo(rows.indexOf(row))}
            onChoose={choose}
          />
        </div>
        <PaletteFoot />
      </div>
    </Modal>
  );
}

function KindChip({ kind, onRemove }: { kind: PaletteKind; onRemove: () => void }) {
  return (
    <span className={styles.kind}>
      {TYPE_LABEL[kind]}
      <PlainButton
        aria-label="Search everything"
        tabIndex={-1}
        onMouseDown={(event) => event.preventDefault()}
        onClick={onRemove}
      >
        <X size={12} />
      </PlainButton>
    </span>
  );
}

function PaletteStatus(props: CommandPaletteProps) {
  const status = paletteStatus(props, props.assistantKeys);
  if (!status) return null;
  return (
    <p role={props.error ? "alert" : "status"} className={styles.status}>
      {status}
    </p>
  );
}

function PaletteFoot() {
  const mod = formatShortcut("mod", usePlatform());
  const entries = [
    { keys: ["↑", "↓"], what: "move" },
    { keys: ["↵"], what: "open" },
    { keys: [mod, "↵"], what: "open in a new tab" },
    { keys: ["tab"], what: "narrow to a kind" },
  ];
  return <KeyLegend entries={entries} />;
}
