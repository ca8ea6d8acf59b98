import { ArrowUpRight, PanelRight } from "lucide-react";
import { createContext, type ReactNode, useContext } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import styles from "./full-diff.module.css";

/** Shows the changes in place, at a file when one is given. */
type OpenFullDiff = (path?: string) => void;

const OpenerContext = createContext<OpenFullDiff | null>(null);

/** The address of a page with the full diff, for hosts that cannot show it in place. The app can. */
export const FullDiffAddressContext = createContext<((path?: string) => string) | null>(null);

interface FullDiffOpenerProps {
  /** Null takes the links away. */
  onOpen: OpenFullDiff | null;
  children: ReactNode;
}

/** Lets the full-diff links below it open the changes in place. */
export function FullDiffOpener({ onOpen, children }: FullDiffOpenerProps) {
  return <OpenerContext value={onOpen}>{children}</OpenerContext>;
}

/** The way to the whole diff of a file, or of the session. Draws nothing where there is none. */
export function FullDiffLink({ path, label = "Full view" }: { path?: string; label?: string }) {
  const open = useContext(OpenerContext);
  const addressOf = useContext(FullDiffAddressContext);
  const what = `Open ${path ?? "every change"} in the`;
  if (open) {
    return (
      <PlainButton
        className={styles.link}
        title={`${what} changes panel`}
        onClick={() => open(path)}
      >
        <PanelRight size={14} />
        {label}
      </PlainButton>
    );
  }
  return addressOf ? (
    <a
      className={styles.link}
      title={`${what} full diff, in a new tab`}
      href={addressOf(path)}
      target="_blank"
      rel="noopener noreferrer"
    >
      <ArrowUpRight size={14} />
      {label}
    </a>
  ) : null;
}

/** The file that a full-diff page was opened at, from the fragment of its address. */
export function fileFromHash(hash: string): string | undefined {
  const [, path] = /^#file=(.+)$/.exec(hash) ?? [];
  try {
    return path && decodeURIComponent(path);
  } catch {
    return undefined;
  }
}
