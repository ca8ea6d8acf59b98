import { QuietButton, SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { TextField } from "@quillmere/ui/controls/field.tsx";
import { ConfirmDialog } from "@quillmere/ui/dialogs/confirm.tsx";
import { Dialog } from "@quillmere/ui/dialogs/dialog.tsx";
import { ActionMenu } from "@quillmere/ui/menus/action-menu.tsx";
import { ContextMenuArea } from "@quillmere/ui/menus/context-menu.tsx";
import type { MenuEntry } from "@quillmere/ui/menus/entries.ts";
import { openEntriesFor } from "@quillmere/ui/menus/open-entries.ts";
import { Popover } from "@quillmere/ui/menus/popover.tsx";
import { useState } from "react";
import { ModelChip } from "./controls.tsx";
import { Framed, Group, Row } from "./group.tsx";

const ignore = () => undefined;

const ENTRIES: MenuEntry[] = [
  ...openEntriesFor({ open: ignore, openInBackground: ignore, linkFor: (href) => href })("/issues"),
  "separator",
  { label: "Close tab", keys: "⌘W", onSelect: ignore },
  { label: "Reopen closed tab", keys: "⇧⌘T", disabled: true, onSelect: ignore },
  {
    label: "Project",
    submenu: [
      { label: "Billing", checked: true, onSelect: ignore },
      { label: "Delivery", onSelect: ignore },
    ],
  },
  { note: "Archived projects stay out of this list." },
  "separator",
  { label: "Delete...", danger: true, onSelect: ignore },
];

export function Layers() {
  const [open, setOpen] = useState<"dialog" | "confirm">();
  const [name, setName] = useState("");
  const [tries, setTries] = useState(0);
  const close = () => setOpen(undefined);
  const remove = async () => {
    setTries(tries + 1);
    return tries % 2 === 0 ? "The service did not answer. Try again." : undefined;
  };
  return (
    <Group title="Menus, popovers, dialogs">
      <Row>
        <ActionMenu entries={ENTRIES} trigger={<SecondaryButton>Menu</SecondaryButton>} />
        <Popover label="Filter" width={272} trigger={<QuietButton>Popover</QuietButton>}>
          <div style={{ padding: 8 }}>
            <TextField label="Filter" value={name} onValueChange={setName} />
          </div>
        </Popover>
        <SecondaryButton onClick={() => setOpen("dialog")}>Dialog</SecondaryButton>
        <SecondaryButton onClick={() => setOpen("confirm")}>Delete</SecondaryButton>
      </Row>
      <ContextMenuArea entries={ENTRIES} label="Tab">
        <Framed>
          <p style={{ padding: 14 }}>Right-click here.</p>
        </Framed>
      </ContextMenuArea>
      {open === "dialog" && (
        <Dialog title="New session" detail="Runs on this machine" width={560} onClose={close}>
          <TextField label="Name" value={name} onValueChange={setName} />
          <Row>
            <ActionMenu entries={ENTRIES} trigger={<QuietButton>Menu in a dialog</QuietButton>} />
            <ModelChip />
          </Row>
        </Dialog>
      )}
      <ConfirmDialog
        open={open === "confirm"}
        title="Delete FER-101?"
        body="It leaves the Issues list, search and the inbox. Sessions that worked it keep their history, and Quillmere records who deleted it. There is no undo."
        confirmLabel="Delete issue"
        onConfirm={remove}
        onClose={close}
      />
    </Group>
  );
}
