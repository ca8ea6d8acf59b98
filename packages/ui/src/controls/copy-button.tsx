import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { copyText } from "../menus/copy-text.ts";
import styles from "./copy-button.module.css";
import { IconButton } from "./icon-button.tsx";

const COPIED_MS = 2_000;

/** Whether the last copy was just now. Each copy that the clipboard took starts the time anew. */
export function useCopied(shownMs = COPIED_MS) {
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), shownMs);
    return () => clearTimeout(timer);
  }, [copies, shownMs]);

  const copy = async (text: string) => {
    const isTaken = await copyText(text);
    if (isTaken) setCopies((count) => count + 1);
    return isTaken;
  };
  return { isCopied: copies > 0, copy };
}

export interface CopyButtonProps {
  text: string;
  label?: string;
  onCopied?: () => void;
  className?: string;
  testId?: string;
}

/** Stands in the top right corner of a block. A refused clipboard changes nothing. */
export function CopyButton(props: CopyButtonProps) {
  const { text, label = "Copy", onCopied, className, testId } = props;
  const { isCopied, copy } = useCopied();
  const copyAll = async () => {
    if (await copy(text)) onCopied?.();
  };
  return (
    <IconButton
      size="small"
      label={isCopied ? "Copied" : label}
      className={`${styles.button} ${className ?? ""}`}
      data-copied={isCopied || undefined}
      testId={testId}
      onClick={copyAll}
    >
      {isCopied ? <Check /> : <Copy />}
    </IconButton>
  );
}
