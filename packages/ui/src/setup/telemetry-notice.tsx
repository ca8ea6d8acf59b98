import type { TelemetryView } from "@quillmere/schema/bridge/telemetry.ts";
import { TELEMETRY_DOCS } from "@quillmere/schema/docs-site.ts";
import { TextButton } from "../controls/button-link.tsx";
import type { FirstRunInputs } from "./inputs.ts";
import styles from "./telemetry-notice.module.css";

export interface TelemetryNoticeProps
  extends Pick<FirstRunInputs, "onTelemetry" | "onOpenExternal"> {
  telemetry: TelemetryView;
}

/** What the app counts, and the way to turn it off. Nothing in a build that never sends it. */
export function TelemetryNotice({ telemetry, onTelemetry, onOpenExternal }: TelemetryNoticeProps) {
  const { sends, on, lockedOff, summary } = telemetry;
  if (!sends || summary === "") return null;
  const whatIsSent = (
    <TextButton quiet onClick={() => onOpenExternal(TELEMETRY_DOCS)}>
      What is sent
    </TextButton>
  );
  if (lockedOff && !on) {
    return (
      <p className={styles.notice}>
        Anonymous daily counts are off, set by your environment. Nothing is sent. {whatIsSent}
      </p>
    );
  }
  return (
    <p className={styles.notice}>
      {on ? summary : "Anonymous daily counts are off. Nothing is sent."}{" "}
      <TextButton quiet onClick={() => onTelemetry(!on)}>
        {on ? "Turn off" : "Turn on"}
      </TextButton>
      {" · "}
      {whatIsSent}
    </p>
  );
}
