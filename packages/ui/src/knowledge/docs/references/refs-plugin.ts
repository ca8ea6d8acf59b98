import { sessionRefText, splitDocRefs } from "@quillmere/doc-text/doc-refs.ts";
import type { Nodes, Parents, PhrasingContent, Root } from "mdast";
import { LINE_BREAK_TAG } from "../../../markdown/kept-lines.ts";
import { UNDERLINE } from "../markdown/underline.ts";

/** A name in these leads where they lead. */
const LINKS: readonly Nodes["type"][] = ["link", "linkReference"];

/** What an element says of the name that it stands for. */
interface NameProps {
  "data-kind": "issue" | "session";
  "data-name": string;
}

/** Turns the names of issues and sessions into elements; a paragraph that is only a name is a card. */
export function docRefsTreePlugin() {
  return (tree: Root) => {
    for (const node of tree.children) {
      walk(node);
      if (node.type !== "paragraph") continue;
      const words = node.children.filter((child) => child.type !== "text" || child.value.trim());
      const name = words.length === 1 && words[0] ? nameProps(words[0]) : undefined;
      if (name) node.data = { hName: "doc-embed", hProperties: { ...name } };
    }
  };
}

function walk(node: Nodes, isInLink = false): void {
  if (!("children" in node)) return;
  const isLinked = isInLink || LINKS.includes(node.type);
  const parent: Parents = node;
  const before: Nodes[] = parent.children;
  const children = before.flatMap((child): Nodes[] => {
    if (child.type === "text") return isLinked ? [child] : inline(child.value);
    if (child.type === "html" && LINE_BREAK_TAG.test(child.value)) return [{ type: "break" }];
    walk(child, isLinked);
    return [child];
  });
  // A list of a parent holds what its own kind may hold; names may stand wherever texts do.
  Object.assign(parent, { children });
}

/** A text cut at what is underlined, and around that at its names. */
function inline(text: string): PhrasingContent[] {
  return text.split(new RegExp(UNDERLINE)).flatMap((part, index): PhrasingContent[] => {
    if (index % 2 === 0) return splitDocRefs(part).map(refNode);
    const data = { hName: "u" };
    return [{ type: "emphasis", data, children: [{ type: "text", value: part }] }];
  });
}

function refNode(part: ReturnType<typeof splitDocRefs>[number]): PhrasingContent {
  if (typeof part === "string") return { type: "text", value: part };
  const name = part.kind === "issue" ? part.ref : part.sessionId;
  const text = part.kind === "issue" ? part.ref : sessionRefText(part.sessionId);
  const hProperties = { "data-kind": part.kind, "data-name": name } satisfies NameProps;
  const data = { hName: "doc-ref", hProperties };
  return { type: "emphasis", data, children: [{ type: "text", value: text }] };
}

function nameProps({ data }: PhrasingContent) {
  return data?.hName === "doc-ref" ? data.hProperties : undefined;
}
