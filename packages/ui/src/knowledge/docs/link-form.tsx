import type { Editor } from "@tiptap/core";
import { useEffect, useRef, useState } from "react";
import { QuietButton, SecondaryButton } from "../../controls/button.tsx";
import { TextField } from "../../controls/field.tsx";
import { isComposing } from "../../keyboard/typing.ts";
import styles from "./link-form.module.css";
import { isSafeAddress } from "./markdown/addresses.ts";

/** "localhost:3000" names a port, no scheme. */
const HAS_SCHEME = /^[a-z][a-z\d+.-]*:(?!\d+(?:[/?#]|$))/i;

/** Where typed text links to; nothing for an address that a doc must not link to. */
export function linkAddress(typed: string): string | undefined {
  const isWhole = typed.startsWith("/") || HAS_SCHEME.test(typed);
  const address = isWhole ? typed : `https://${typed}`;
  return isSafeAddress(address) ? address : undefined;
}

/**
 * Links the selected words, or changes the link that the caret is in. The caret stays there: what is
 * typed next must not replace the link's words.
 */
function applyLink(editor: Editor, typed: string): void {
  const text = typed.trim();
  const href = linkAddress(text);
  const { selection } = editor.state;
  const isNew = selection.empty && !editor.isActive("link");
  const chain = editor.chain().focus();
  if (!text) {
    chain.extendMarkRange("link").unsetLink().setTextSelection(selection).run();
  } else if (isNew) {
    const marks = href ? [{ type: "link", attrs: { href } }] : [];
    chain.insertContent({ type: "text", text, marks }).run();
  } else if (href) {
    chain.extendMarkRange("link").setLink({ href }).setTextSelection(selection).run();
  }
}

export function LinkForm({ editor, onClose }: { editor: Editor; onClose: () => void }) {
  const [address, setAddress] = useState(() => String(editor.getAttributes("link").href ?? ""));
  const form = useRef<HTMLDivElement>(null);
  useEffect(() => {
    form.current?.querySelector("input")?.select();
  }, []);
  const apply = (text: string) => {
    applyLink(editor, text);
    onClose();
  };
  return (
    <div ref={form} className={styles.form}>
      <TextField
        label="Link address"
        placeholder="Paste or type a link"
        value={address}
        onValueChange={setAddress}
        onEnter={() => apply(address)}
        onKeyDown={(event) => {
          if (event.key !== "Escape" || isComposing(event)) return;
          event.preventDefault();
          event.stopPropagation();
          onClose();
          editor.commands.focus();
        }}
      />
      <SecondaryButton onClick={() => apply(address)}>Apply</SecondaryButton>
      {editor.isActive("link") && <QuietButton onClick={() => apply("")}>Remove</QuietButton>}
    </div>
  );
}
