import { type IssuePriority, PRIORITY_LABEL } from "@quillmere/schema/issues.ts";
import { Glyph } from "./glyph.tsx";

export interface PriorityIconProps {
  priority: IssuePriority;
  className?: string;
}

/** How urgent an issue is. Only "urgent" has a hue, so one is found at a glance among many rows. */
export function PriorityIcon({ priority, className }: PriorityIconProps) {
  return (
    <Glyph label={PRIORITY_LABEL[priority]} tone={priority} className={className}>
      <g fill="currentColor">
        <Shape priority={priority} />
      </g>
    </Glyph>
  );
}

const FILLED_BARS = { high: 3, normal: 2, low: 1 };

function Shape({ priority }: { priority: IssuePriority }) {
  if (priority === "urgent") {
    return (
      <>
        <rect x="1.5" y="1.5" width="13" height="13" rx="3.5" />
        <path
          d="M8 4.8v4m0 2.55v.01"
          stroke="var(--panel)"
          strokeWidth="1.8"
          strokeLinecap="round"
        />
      </>
    );
  }
  if (priority === "none") {
    return [2.7, 6.75, 10.8].map((x) => (
      <rect key={x} x={x} y="7.2" width="2.5" height="1.6" rx="0.8" />
    ));
  }
  return [0, 1, 2].map((bar) => (
    <rect
      key={bar}
      x={2.2 + bar * 4.4}
      y={9 - bar * 3}
      width="2.8"
      height={5 + bar * 3}
      rx="1"
      opacity={bar < FILLED_BARS[priority] ? 1 : 0.25}
    />
  ));
}
