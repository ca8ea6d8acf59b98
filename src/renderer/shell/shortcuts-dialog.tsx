import { Modal } from "@quillmere/ui/dialogs/modal.tsx";
import type { Platform } from "@quillmere/ui/keyboard/shortcuts.ts";
import { useEffect, useEffectEvent } from "react";
import { useOverlays } from "./overlays.tsx";
import styles from "./shortcuts-dialog.module.css";
import { LIST_KEYS, type ShortcutRow, windowKeys } from "./shortcuts-model.ts";

/** The sheet of all shortcuts. */
export function ShortcutsDialog({ platform }: { platform: Platform }) {
  const { shortcuts, setShortcuts } = useOverlays();
  return shortcuts && <ShortcutsSheet platform={platform} onClose={() => setShortcuts(false)} />;
}

function ShortcutsSheet({ platform, onClose }: { platform: Platform; onClose: () => void }) {
  useFirstEscape(onClose);
  return (
    <Modal label="Keyboard shortcuts" width={560} layer="sheet" onClose={onClose}>
      <div className={styles.sheet}>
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

/** Escape closes the sheet before anything else hears of it: the palette below stays open. */
function useFirstEscape(onClose: () => void): void {
  const close = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    event.stopImmediatePropagation();
    onClose();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => close(event);
    window.addEventListener("keydown", listen, { capture: true });
    return () => window.removeEventListener("keydown", listen, { capture: true });
  }, []);
}
