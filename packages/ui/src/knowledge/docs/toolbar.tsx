import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { AtSign, Link2, type LucideIcon, Redo2, RemoveFormatting, Undo2 } from "lucide-react";
import { memo } from "react";
import { IconButton } from "../../controls/icon-button.tsx";
import { Select } from "../../controls/select.tsx";
import { usePlatform } from "../../keyboard/shortcut.tsx";
import { formatShortcut } from "../../keyboard/shortcuts.ts";
import { LinkForm } from "./link-form.tsx";
import styles from "./toolbar.module.css";
import { BLOCK_TOOLS, LIST_TOOLS, MARK_TOOLS, TABLE_TOOLS, type Tool } from "./toolbar-tools.ts";

export interface DocToolbarProps {
  editor: Editor;
  canUndo: boolean;
  canRedo: boolean;
  /** Puts an "@" at the caret. */
  onInclude: (editor: Editor) => void;
  isLinkOpen: boolean;
  onLinkOpen: (isOpen: boolean) => void;
}

const LEVELS = [1, 2, 3] as const;
const STYLES = [
  { value: "0", label: "Normal text" },
  ...LEVELS.map((level) => ({ value: String(level), label: `Heading ${level}` })),
];

/**
 * Formats the rich text. Its buttons never take the caret away. Most keys that somebody types change none of
 * them, so it is not drawn anew with the text.
 */
export const DocToolbar = memo(function DocToolbar(props: DocToolbarProps) {
  const { editor, canUndo, canRedo, onInclude, isLinkOpen, onLinkOpen } = props;
  const { style, isInTable, isInLink } = useEditorState({
    editor,
    selector: ({ editor: now }) => ({
      style: String(LEVELS.find((level) => now.isActive("heading", { level })) ?? 0),
      isInTable: now.isActive("table"),
      isInLink: now.isActive("link"),
    }),
  });
  const setStyle = (chosen: string) => {
    const level = LEVELS.find((one) => String(one) === chosen);
    const chain = editor.chain().focus();
    (level ? chain.setHeading({ level }) : chain.setParagraph()).run();
  };
  const clear = () => editor.chain().focus().unsetAllMarks().clearNodes().run();
  return (
    <div className={styles.place}>
      <div className={styles.bar}>
        <div role="toolbar" aria-label="Formatting" className={styles.toolbar}>
          <Btn
            label="Undo"
            icon={Undo2}
            keys="mod+z"
            disabled={!canUndo}
            onClick={() => editor.chain().focus().undo().run()}
          />
          <Btn
            label="Redo"
            icon={Redo2}
            keys="mod+shift+z"
            disabled={!canRedo}
            onClick={() => editor.chain().focus().redo().run()}
          />
          <Sep />
          <Select
            label="Paragraph style"
            className={styles.style}
            value={style}
            options={STYLES}
            onValueChange={setStyle}
          />
          <Sep />
          <Tools editor={editor} tools={MARK_TOOLS} />
          <Btn
            label="Link"
            icon={Link2}
            keys="mod+k"
            pressed={isInLink || isLinkOpen}
            onClick={() => onLinkOpen(!isLinkOpen)}
          />
          <Sep />
          <Tools editor={editor} tools={LIST_TOOLS} />
          <Sep />
          <Tools editor={editor} tools={BLOCK_TOOLS} />
          {isInTable && <Tools editor={editor} tools={TABLE_TOOLS} />}
          <Sep />
          <Btn label="Clear formatting" icon={RemoveFormatting} onClick={clear} />
          <Btn
            label="Include an issue or a session"
            icon={AtSign}
            keys="@"
            onClick={() => onInclude(editor)}
          />
        </div>
        {isLinkOpen && <LinkForm editor={editor} onClose={() => onLinkOpen(false)} />}
      </div>
    </div>
  );
});

const Sep = () => <i className={styles.sep} aria-hidden />;

function Tools({ editor, tools }: { editor: Editor; tools: readonly Tool[] }) {
  const pressed = useEditorState({
    editor,
    selector: ({ editor: now }) =>
      tools.map(({ look }) => look !== undefined && now.isActive(look)),
  });
  return tools.map(({ label, icon, keys, run }, index) => (
    <Btn
      key={label}
      {...{ label, icon, keys }}
      pressed={pressed[index]}
      onClick={() => run(editor.chain().focus()).run()}
    />
  ));
}

interface BtnProps extends Pick<Tool, "label" | "keys"> {
  icon: LucideIcon;
  pressed?: boolean;
  disabled?: boolean;
  onClick: () => void;
}

function Btn({ label, icon: Icon, keys, pressed = false, disabled, onClick }: BtnProps) {
  const platform = usePlatform();
  return (
    <IconButton
      label={label}
      shortcut={keys === "@" ? "type @" : keys && formatShortcut(keys, platform)}
      pressed={pressed}
      disabled={disabled}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onClick}
    >
      <Icon />
    </IconButton>
  );
}
