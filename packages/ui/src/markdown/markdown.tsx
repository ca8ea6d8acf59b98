import { type ComponentType, memo } from "react";
import ReactMarkdown, { type Components, type Options } from "react-markdown";
import remarkCjkFriendly from "remark-cjk-friendly";
import remarkGfm from "remark-gfm";
import { CatchSideRead } from "../screen/side-read.tsx";
import { ELEMENTS } from "./elements.tsx";
import { keepLines } from "./kept-lines.ts";
import styles from "./markdown.module.css";
import { isTangled } from "./tangled.ts";

type Plugins = NonNullable<Options["remarkPlugins"]>;

/** Renderers by the element's name. Steps over the tree may bring elements of their own. */
type Elements = Components & { [name: `${string}-${string}`]: ComponentType };

/** Tables, task lists, strikethrough and bare addresses; emphasis also where no blanks part the words. */
export const GFM: Plugins = [remarkGfm, remarkCjkFriendly];

export interface MarkdownProps {
  text: string;
  className?: string;
  /** A line ends where its writer ended it. */
  keepsLines?: boolean;
  /** Steps over the parsed tree; they replace the usual ones. */
  plugins?: Plugins;
  /** Drawn in place of the shared elements, by name. */
  components?: Elements;
}

/**
 * A message's Markdown at the size of a conversation. Markup in it shows as text, and a message that
 * is still being written renders as well as it can. A text that cannot be read as Markdown stands as written.
 */
export const Markdown = memo(function Markdown(props: MarkdownProps) {
  const { text, className, keepsLines, plugins = GFM, components } = props;
  const asWritten = <p className={styles.written}>{text}</p>;
  return (
    <div className={`${styles.markdown} ${className ?? ""}`}>
      {isTangled(text) ? (
        asWritten
      ) : (
        <CatchSideRead read={text} failed={() => asWritten}>
          <ReactMarkdown
            remarkPlugins={keepsLines ? [...plugins, keepLines] : plugins}
            components={components ? { ...ELEMENTS, ...components } : ELEMENTS}
          >
            {text}
          </ReactMarkdown>
        </CatchSideRead>
      )}
    </div>
  );
});
