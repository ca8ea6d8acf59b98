import type { MemorySettingsView } from "@quillmere/schema/procedures/memory.ts";
import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../../controls/button.tsx";
import { RelativeTime } from "../../format/time.tsx";
import { useKnowledge } from "../knowledge-host.tsx";
import { useAct } from "../use-act.ts";
import { historyOffer, usd } from "./memory-model.ts";
import styles from "./memory-pane.module.css";

/** Offers to read the sessions that are older than memory, once, and says first what that costs. */
export function EarlierSessions({ view }: { view: MemorySettingsView }) {
  const { history } = view;
  if (!history) return null;
  const offer = historyOffer(view);
  const { requested, unread } = history;
  const isAsked = requested && unread.length === 0;
  return (
    <section aria-label="Earlier sessions" className={styles.part}>
      <h3>Earlier sessions</h3>
      <div>
        {offer && <p>{offer}</p>}
        {offer && <ReadThem cost={history.usd} />}
        {!offer && isAsked && (
          <p>
            Asked <RelativeTime iso={requested.at} /> by{" "}
            {requested.by?.name ?? "someone no longer here"}. They are read with new sessions and
            count as waiting above until they are.
          </p>
        )}
        {!offer && !isAsked && <p>None to read.</p>}
      </div>
    </section>
  );
}

function ReadThem({ cost }: { cost: number }) {
  const { host, writes } = useKnowledge();
  const [step, setStep] = useState<"idle" | "confirming" | "cancelled">("idle");
  const { isBusy, error, run } = useAct("Could not ask for the earlier sessions.");
  const label = cost === 0 ? "Read them" : `Read them, about ${usd(cost)}`;
  const read = async () => {
    if (!(await run(writes.readMemoryHistory))) return;
    setStep("idle");
    host.refresh();
  };
  return (
    <>
      {step === "confirming" ? (
        <>
          <p className={styles.actions}>
            <PrimaryButton disabled={isBusy} onClick={() => void read()}>
              {isBusy ? "Asking" : label}
            </PrimaryButton>
            <SecondaryButton autoFocus disabled={isBusy} onClick={() => setStep("cancelled")}>
              Cancel
            </SecondaryButton>
          </p>
          <p className={styles.quiet}>Done once. New sessions are read either way.</p>
        </>
      ) : (
        <p className={styles.actions}>
          <SecondaryButton autoFocus={step === "cancelled"} onClick={() => setStep("confirming")}>
            Read earlier sessions
          </SecondaryButton>
        </p>
      )}
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </>
  );
}
