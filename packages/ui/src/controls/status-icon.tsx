import { type ShownStatusCategory, STATUS_CATEGORY_LABEL } from "@quillmere/schema/issues.ts";
import { Glyph } from "./glyph.tsx";

export interface StatusIconProps {
  category: ShownStatusCategory;
  /** The tracker's own name of the status. */
  label?: string;
  className?: string;
}

/** The filled part of the pie inside the ring: half of it, three quarters. */
const PIES = {
  in_progress: "M8 4.4a3.6 3.6 0 0 1 0 7.2z",
  in_review: "M8 4.4A3.6 3.6 0 1 1 4.4 8H8z",
};

/** Where an issue is in the workflow. */
export function StatusIcon({ category, label, className }: StatusIconProps) {
  return (
    <Glyph label={label ?? STATUS_CATEGORY_LABEL[category]} tone={category} className={className}>
      <g fill="none" stroke="currentColor">
        <Shape category={category} />
      </g>
    </Glyph>
  );
}

function Shape({ category }: { category: ShownStatusCategory }) {
  if (category === "done" || category === "canceled") {
    return (
      <>
        <circle cx="8" cy="8" r="6.85" fill="currentColor" stroke="none" />
        <path
          stroke="var(--panel)"
          strokeWidth="1.6"
          strokeLinecap="round"
          strokeLinejoin="round"
          d={category === "done" ? "m5.2 8.3 2 1.9 3.7-4.1" : "m5.9 5.9 4.2 4.2m0-4.2-4.2 4.2"}
        />
      </>
    );
  }
  const dashes = category === "backlog" ? "2.4 2.2" : undefined;
  return (
    <>
      <circle cx="8" cy="8" r="6.1" strokeWidth="1.5" strokeDasharray={dashes} />
      {(category === "in_progress" || category === "in_review") && (
        <path d={PIES[category]} fill="currentColor" stroke="none" />
      )}
    </>
  );
}
