import { common, createLowlight } from "lowlight";
import { useMemo } from "react";

const lowlight = createLowlight(common);

/** Longer code stays plain: it is coloured anew whenever a live message grows. */
const MAX_LENGTH = 20_000;

/** What a piece of code is, by the highlighter's names for it. Everything else stays plain. */
const KINDS: readonly (readonly [string, RegExp])[] = [
  ["comment", /comment|quote|doctag/],
  ["string", /string|regexp/],
  ["number", /number|literal|symbol/],
  ["type", /type|class_|built_in|name/],
  ["keyword", /keyword|meta|selector-tag/],
  ["added", /addition/],
  ["removed", /deletion/],
];

type Nodes = ReturnType<typeof lowlight.highlight>["children"];

export interface ColouredCodeProps {
  /** As the fence names it. */
  language: string;
  text: string;
}

/** Code in the colours of its language; a language that is not known stays plain. */
export default function ColouredCode({ language, text }: ColouredCodeProps) {
  const nodes = useMemo(() => {
    const isKnown = text.length <= MAX_LENGTH && lowlight.registered(language);
    return isKnown ? lowlight.highlight(language, text).children : undefined;
  }, [language, text]);
  return nodes ? <Pieces nodes={nodes} /> : text;
}

function Pieces({ nodes }: { nodes: Nodes }) {
  return nodes.map((node, index) => {
    if (node.type === "text") return node.value;
    if (node.type !== "element") return null;
    return (
      <span key={index} data-token={kindOf(node.properties.className)}>
        <Pieces nodes={node.children} />
      </span>
    );
  });
}

function kindOf(className: unknown): string | undefined {
  const names = String(className);
  return KINDS.find(([, names_]) => names_.test(names))?.[0];
}
