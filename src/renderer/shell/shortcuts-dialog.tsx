import { Modal } from "@quillmere/ui/dialogs/modal.tsx";
import type { Platform } from "@quillmere/ui/keyboard/shortcuts.ts";
import { useOverlays } from "./overlays.tsx";
import styles from "./shortcuts-dialog.module.css";
import { LIST_KEYS, type ShortcutRow, windowKeys } from "./shortcuts-model.ts";

/** The sheet of all shortcuts. */
export function ShortcutsDialog({ platform }: { platform: Platform }) {
  const { shortcuts, setShortcuts } = useOverlays();
  if (!shortcuts) return null;
  return (
    <Modal label="Keyboard shortcuts" width={560} layer="sheet" onClose={() => setShortcuts(false)}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: with the focus the arrow keys scroll it */}
      <div className={styles.sheet} tabIndex={0}>
        <h2>Keyboard shortcuts</h2>
        <ShortcutGroup title="Everywhere" rows={windowKeys(platform)} />
        <ShortcutGroup title="In lists" rows={LIST_KEYS} />
      </div>
    </Modal>
  );
}

function ShortcutGroup({ title, rows }: { title: string; rows: readonly ShortcutRow[] }) {
  return (
    <section>
      <h3>{title}</h3>
      <dl>
        {rows.map(({ keys, label }) => (
          <div key={`${keys} ${label}`}>
            <dt>{label}</dt>
            <dd>{keys}</dd>
          </div>
        ))}
      </dl>
    </section>
  );
}
