import { type ShownStatusCategory, STATUS_CATEGORY_LABEL } from "@quillmere/schema/issues.ts";
import { Glyph } from "./glyph.tsx";

export interface StatusIconProps {
  category: ShownStatusCategory;
  /** The tracker's own name of the status. */
  label?: string;
  className?: string;
}

/** How much of the pie inside the ring is filled. */
const PROGRESS = { in_progress: 0.5, in_review: 0.75 };

const PIE_RADIUS = 3.9;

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
        // A stroke as wide as the radius is a pie; it begins at the top.
        <circle
          cx="8"
          cy="8"
          r={PIE_RADIUS / 2}
          strokeWidth={PIE_RADIUS}
          pathLength="1"
          strokeDasharray={`${PROGRESS[category]} 1`}
          transform="rotate(-90 8 8)"
        />
      )}
    </>
  );
}
