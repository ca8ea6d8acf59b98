import type { InboxRow } from "@quillmere/schema/inbox.ts";
import { useState } from "react";
import { PrimaryButton } from "../controls/button.tsx";
import { PrimaryLink, SecondaryLink } from "../controls/button-link.tsx";
import { sessionHref } from "../links/hrefs.ts";
import styles from "./inbox-detail.module.css";
import type { InboxHost, InboxWrites } from "./inbox-writes.ts";
import { type TellLate, useRefusal } from "./use-refusal.ts";

export interface AccessRequestProps {
  session: NonNullable<InboxRow["session"]>;
  askerId: string;
  asker: string;
  isGranted: boolean;
  writes: InboxWrites;
  host: InboxHost;
  onLateRefusal: TellLate;
}

/** Lets a teammate into a private session of the person's. */
export function AccessRequest(props: AccessRequestProps) {
  const { session, askerId, asker, isGranted, writes, host, onLateRefusal } = props;
  const [state, setState] = useState<"asked" | "giving" | "given">(isGranted ? "given" : "asked");
  const { error, refuse, clear } = useRefusal(onLateRefusal);
  const give = async () => {
    if (state === "giving") return;
    setState("giving");
    clear();
    try {
      await writes.grantAccess(session.sessionId, askerId);
      setState("given");
      host.refresh();
    } catch (refusal) {
      setState("asked");
      refuse(refusal);
    }
  };
  if (state === "given" || isGranted) {
    return (
      <>
        <p className={styles.line}>
          {asker} can open this session. You can remove them from its sharing panel.
        </p>
        <div className={styles.next}>
          <PrimaryLink href={sessionHref(session)}>Open session</PrimaryLink>
        </div>
      </>
    );
  }
  return (
    <>
      <p className={styles.line}>
        This session is private and {asker} cannot open it. Giving access adds them to the people it
        is shared with. Nobody else is told.
      </p>
      <div className={styles.next}>
        <PrimaryButton disabled={state === "giving"} onClick={() => void give()}>
          {state === "giving" ? "Giving access" : `Give ${asker} access`}
        </PrimaryButton>
        <SecondaryLink href={sessionHref(session)}>Open session</SecondaryLink>
      </div>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </>
  );
}
