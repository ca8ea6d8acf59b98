import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { Badge } from "../controls/pill.tsx";
import type { Outcome } from "../errors/outcome.ts";
import { computerWord } from "../format/computer-word.ts";
import { ProblemBox } from "../screen/problem-box.tsx";
import type { FirstRunInputs } from "./inputs.ts";
import { SetupFrame } from "./setup-frame.tsx";
import { TelemetryNotice } from "./telemetry-notice.tsx";
import styles from "./welcome.module.css";
import { cloudFacts, localFacts } from "./welcome-facts.ts";

export interface WelcomeProps
  extends Pick<
    FirstRunInputs,
    | "hostedAvailable"
    | "localUnavailable"
    | "machineBackend"
    | "platform"
    | "telemetry"
    | "onTelemetry"
    | "onOpenExternal"
  > {
  onLocal: () => Promise<Outcome>;
  onCloud: () => void;
}

/** Where the person's work is to live. */
export function Welcome(props: WelcomeProps) {
  const { hostedAvailable, machineBackend, platform, telemetry, onLocal, onCloud } = props;
  const { localUnavailable } = props;
  const [problem, setProblem] = useState<string>();
  const computer = computerWord(platform);
  const isMoving = machineBackend === "hosted";
  const chooseLocal = async () => {
    setProblem(undefined);
    const result = await onLocal();
    if (!result.ok) setProblem(result.message);
  };
  return (
    <SetupFrame
      step="welcome"
      wide={hostedAvailable}
      title="Where should Quillmere keep your work?"
      lead="Quillmere saves what your agents do, so you and they can find it later. Choose where that lives."
    >
      <div className={styles.cards}>
        <section className={styles.card} aria-labelledby="setup-local-card">
          <h2 id="setup-local-card">
            On this {computer} {!isMoving && !localUnavailable && <Badge>Recommended</Badge>}
          </h2>
          {localUnavailable ? (
            <p className={styles.unavailable}>{localUnavailable}</p>
          ) : (
            <>
              <CardFacts facts={localFacts(computer, machineBackend)} />
              <PrimaryButton
                size="setup"
                testId="setup-use-local"
                onClick={() => void chooseLocal()}
              >
                {isMoving ? `Move this ${computer} to Local` : `Use this ${computer}`}
              </PrimaryButton>
            </>
          )}
        </section>
        {hostedAvailable && (
          <section className={styles.card} aria-labelledby="setup-cloud-card">
            <h2 id="setup-cloud-card">Quillmere Cloud</h2>
            <CardFacts facts={cloudFacts(computer, machineBackend)} />
            <SecondaryButton size="setup" testId="setup-sign-in-to-cloud" onClick={onCloud}>
              Sign in
            </SecondaryButton>
          </section>
        )}
      </div>
      {localUnavailable && !hostedAvailable && (
        <p className={styles.later}>This build has no workspace to connect to.</p>
      )}
      {problem && (
        <div className={styles.problem}>
          <ProblemBox title="Quillmere could not switch just now.">{problem}</ProblemBox>
        </div>
      )}
      <p className={styles.later}>
        You can switch later in Settings. Secrets are removed on this {computer} before anything is
        stored.
      </p>
      {telemetry && (
        <TelemetryNotice
          telemetry={telemetry}
          onTelemetry={props.onTelemetry}
          onOpenExternal={props.onOpenExternal}
        />
      )}
    </SetupFrame>
  );
}

function CardFacts({ facts }: { facts: readonly (readonly [term: string, value: string])[] }) {
  return (
    <dl className={styles.facts}>
      {facts.map(([term, value]) => (
        <div key={term}>
          <dt>{term}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
