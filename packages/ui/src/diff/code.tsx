import type { DiffLine } from "@quillmere/changes/line-diff.ts";
import { useMemo } from "react";
import { familyOf, safeHighlight } from "./highlight.ts";
import { type Piece, paint } from "./paint.ts";

export interface CodeProps {
  line: Pick<DiffLine, "text" | "kind" | "spans">;
  path: string;
}

/** One line's code, coloured by its language, with the changed words marked. */
export function Code({ line, path }: CodeProps) {
  const { text, kind, spans } = line;
  const pieces = useMemo(
    () => paint(safeHighlight(text, familyOf(path)), spans),
    [text, path, spans],
  );
  // A cell with nothing in it is left out of what a person copies.
  if (text === "") return <br />;
  return pieces.map((piece, index) => <PieceOfCode key={index} piece={piece} kind={kind} />);
}

function PieceOfCode({ piece, kind }: { piece: Piece; kind: DiffLine["kind"] }) {
  if (piece.changed && kind === "add") return <ins>{piece.text}</ins>;
  if (piece.changed && kind === "remove") return <del>{piece.text}</del>;
  return piece.kind === "plain" ? piece.text : <span data-token={piece.kind}>{piece.text}</span>;
}
