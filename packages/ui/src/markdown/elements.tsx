import { type ComponentProps, createContext, lazy, Suspense, useContext } from "react";
import type { Components, ExtraProps } from "react-markdown";
import { CheckBox } from "../controls/tick.tsx";
import { isPagePath } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import type { ColouredCodeProps } from "./coloured-code.tsx";
import styles from "./markdown.module.css";

/**
 * The highlighter is large: it comes with the first code that a window shows. When it does not come,
 * as after the app was replaced under a running window, code stays plain.
 */
const ColouredCode = lazy(() =>
  import("./coloured-code.tsx").catch(() => ({ default: ({ text }: ColouredCodeProps) => text })),
);

const InLink = createContext(false);

/**
 * A link to a page of the app, or out of it: the window's host opens that in the browser. What is
 * neither, like a file's path, leads nowhere from here and stays text.
 */
export function TextLink({ href, children }: Pick<ComponentProps<"a">, "href" | "children">) {
  const isInLink = useContext(InLink);
  if (isInLink || !href) return <>{children}</>;
  if (isPagePath(href)) {
    return (
      <UiLink href={href} className={styles.link}>
        <InLink value>{children}</InLink>
      </UiLink>
    );
  }
  if (!/^[a-z][a-z\d+.-]*:/i.test(href)) return <>{children}</>;
  return (
    <a href={href} target="_blank" rel="noreferrer" className={styles.link}>
      <InLink value>{children}</InLink>
    </a>
  );
}

type Heading = "h2" | "h3" | "h4" | "h5" | "h6";

/** A message is part of a page, so its headings step down below those of the page. */
function heading(level: 1 | 2 | 3 | 4 | 5 | 6, Tag: Heading) {
  return ({ children }: ComponentProps<"h1">) => (
    <Tag className={styles.heading} data-level={level}>
      {children}
    </Tag>
  );
}

/** In a doc, whose title is the only heading above its text. */
export const DOC_HEADINGS: Components = {
  h1: heading(1, "h2"),
  h2: heading(2, "h3"),
  h3: heading(3, "h4"),
  h4: heading(4, "h5"),
};

export const ELEMENTS: Components = {
  a: ({ node, href, children }) =>
    // The way back from a footnote leads to a place in this text, which has no address.
    node?.properties.dataFootnoteBackref === undefined ? (
      <TextLink href={href}>{children}</TextLink>
    ) : null,
  // The page loads nothing from outside, so a picture is a link to it.
  img: ({ src, alt }) => <TextLink href={src}>{alt || src}</TextLink>,
  h1: heading(1, "h3"),
  h2: heading(2, "h4"),
  h3: heading(3, "h5"),
  h4: heading(4, "h6"),
  h5: heading(5, "h6"),
  h6: heading(6, "h6"),
  pre: ({ children }) => <pre className={styles.block}>{children}</pre>,
  code: ({ className, children }) => {
    const language = /language-(\S+)/.exec(className ?? "")?.[1];
    const text = String(children ?? "");
    // Only a block ends in a line break.
    if (!language)
      return <code className={text.endsWith("\n") ? undefined : styles.inline}>{text}</code>;
    return (
      <code>
        <Suspense fallback={text}>
          <ColouredCode language={language} text={text} />
        </Suspense>
      </code>
    );
  },
  // Their marks stand where their first words begin.
  ul: ({ children }) => <ul dir="auto">{children}</ul>,
  ol: ({ start, children }) => (
    <ol dir="auto" start={start}>
      {children}
    </ol>
  ),
  blockquote: ({ children }) => <blockquote dir="auto">{children}</blockquote>,
  table: ({ children }) => (
    <div className={styles.table}>
      <table dir="auto">{children}</table>
    </div>
  ),
  li: ({ node, className, children }) =>
    className ? (
      <li className={styles.task}>
        <TaskWords value={node ? ownWords(node).trim() : ""}>{children}</TaskWords>
      </li>
    ) : (
      <li>{children}</li>
    ),
  input: ({ checked }) => <TaskBox isDone={Boolean(checked)} />,
};

/** What the task says that a box belongs to. */
const TaskWords = createContext("");

function TaskBox({ isDone }: { isDone: boolean }) {
  const words = useContext(TaskWords);
  return <CheckBox label={words || "Task"} checked={isDone} readOnly tabIndex={-1} />;
}

type TreeNode = NonNullable<ExtraProps["node"]>["children"][number];

/** A point's text without the points below it. */
function ownWords(node: TreeNode): string {
  if (node.type === "text") return node.value;
  if (node.type !== "element") return "";
  return node.children
    .filter((child) => !("tagName" in child && /^[uo]l$/.test(child.tagName)))
    .map(ownWords)
    .join("");
}
