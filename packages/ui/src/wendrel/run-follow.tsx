import type { FollowedAsk, FollowedRun } from "@quillmere/schema/procedures/wendrel.ts";
import { ShieldQuestionMark } from "lucide-react";
import { useState } from "react";
import { useMessage } from "../composer/use-message.ts";
import { SecondaryButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import type { QuestionItem } from "../conversation/fold/item.ts";
import { AskCard } from "../conversation/rows/ask-card.tsx";
import { AskDetail } from "../conversation/rows/ask-detail.tsx";
import { spokenAsk } from "../conversation/rows/folded-detail.ts";
import { askTitle } from "../conversation/rows/permission-card.tsx";
import { MAX_ANSWER, QuestionCard } from "../conversation/rows/question-card.tsx";
import { useSend } from "../conversation/steering/use-send.ts";
import { ipcSentence } from "../errors/sentence.ts";
import { sessionHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import type { Pace } from "../live/pace.ts";
import { useScreenData } from "../live/use-screen-data.tsx";
import { Markdown } from "../markdown/markdown.tsx";
import { RunDot, type Tone } from "../marks/run-dot.tsx";
import { orThrow, useActions } from "./actions.ts";
import type { StartedSession } from "./proposal.ts";
import styles from "./run-follow.module.css";

const POLL_MS = 4_000;
/** Once the person has answered or steered, they wait for what comes of it. */
const QUICK_POLL_MS = 1_000;

const COULD_NOT_SEND = "Could not send that. Try again.";

const STATUS: Record<FollowedRun["status"], { word: string; tone: Tone }> = {
  starting: { word: "Starting", tone: "run" },
  running: { word: "Running", tone: "run" },
  needs_input: { word: "Needs input", tone: "wait" },
  finished: { word: "Finished", tone: "done" },
  did_not_start: { word: "Did not start", tone: "fail" },
};

const STARTING: FollowedRun = { status: "starting", ask: null };

const isOver = ({ status }: FollowedRun) => status === "finished" || status === "did_not_start";

/** Watches a run that a proposal started, to its end, and lets the person answer it from here. */
export function RunFollow({ sessionId, queued, planFirst, ...started }: StartedSession) {
  const { answerAsk, planDecision, steer } = useActions();
  const { run, act } = useFollowedRun(sessionId, planFirst);
  const { ask, entityId = started.entityId } = run;
  const { word, tone } = STATUS[run.status];
  const item = askItem(run);
  const isWorking = !isOver(run);
  const resumed = { status: "running", ask: null, detail: undefined } as const;
  const answer = (optionId: string, answers?: Record<string, string>) =>
    act(resumed, async () => {
      if (ask && answerAsk) await orThrow(answerAsk(sessionId, ask.requestId, optionId, answers));
    });
  return (
    <div className={styles.follow}>
      <p className={styles.status}>
        <RunDot tone={tone} live={isWorking} />
        <b>{run.status === "starting" && queued ? "Waiting for a sandbox" : word}</b>
        {entityId && (
          <UiLink className={styles.link} href={sessionHref({ entityId, sessionId })}>
            Open the session
          </UiLink>
        )}
      </p>
      {run.detail && <p className={styles.fact}>{run.detail}</p>}
      {run.modeFallback && <p className={styles.fallback}>{run.modeFallback}</p>}
      {!run.modeFallback && isWorking && run.mode && (
        <p className={styles.fact} title={run.mode.line}>
          Mode: {run.mode.label}
        </p>
      )}
      {item && (
        <QuestionCard
          key={item.id}
          item={item}
          onAnswerAsk={answerAsk && ((answers) => answer("answer", answers))}
          onDecidePlan={
            planDecision &&
            ((decision) => {
              const requestId = item.askRequestId;
              const given = { ...(requestId && { requestId }), ...decision };
              return act({ ...resumed, plan: undefined }, () =>
                orThrow(planDecision(sessionId, given)),
              );
            })
          }
        />
      )}
      {ask?.kind === "permission" && (
        <Permission key={ask.requestId} ask={ask} onAnswer={(optionId) => answer(optionId)} />
      )}
      {run.report && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a report that scrolls is read by keys too.
        <section className={styles.report} tabIndex={0} aria-label="Report">
          <Markdown keepsLines text={run.report} />
        </section>
      )}
      {run.pullRequests && run.pullRequests.length > 0 && (
        <p className={styles.links}>
          {run.pullRequests.map((address) => (
            <a
              key={address}
              className={styles.link}
              href={address}
              target="_blank"
              rel="noreferrer"
            >
              Pull request {address.split("/").at(-1)}
            </a>
          ))}
        </p>
      )}
      {isWorking && !item && ask?.kind !== "permission" && steer && (
        <Steering
          sessionId={sessionId}
          onSteer={(text) => act({ report: undefined }, () => orThrow(steer(sessionId, text)))}
        />
      )}
    </div>
  );
}

/** How the run stands. What the person did shows at once, until a later read has come. */
function useFollowedRun(sessionId: string, planFirst: boolean, clock = Date.now) {
  const { runStatus } = useActions();
  const [acted, setActed] = useState<{ at: number; becomes: Partial<FollowedRun> }>();
  const pace: Pace<{ status: FollowedRun }> = ({ value }) => {
    if (value && isOver(value.status)) return undefined;
    return acted ? QUICK_POLL_MS : POLL_MS;
  };
  const read = async () => {
    const askedAt = clock();
    const status = await runStatus?.(sessionId, planFirst ? { planFirst } : undefined);
    if (!status) throw new Error("The run's status did not come.");
    return { status, askedAt };
  };
  const { data = { status: STARTING, askedAt: 0 }, reload } = useScreenData(
    runStatus && read,
    `wendrel.runStatus:${sessionId}:${planFirst}`,
    { pace },
  );
  const act = async (becomes: Partial<FollowedRun>, send: () => Promise<void>) => {
    await send();
    setActed({ at: clock(), becomes });
    void reload();
  };
  const isKnown = !acted || data.askedAt >= acted.at;
  const run: FollowedRun = isKnown ? data.status : { ...data.status, ...acted.becomes };
  return { run, act };
}

/** The run's plan or questions, for the card that the conversation has as well. */
function askItem({ ask, plan }: FollowedRun): QuestionItem | undefined {
  const open = { kind: "question", at: "", state: "open" } as const;
  if (ask?.kind === "plan") {
    const { requestId, plan: asked = "" } = ask;
    const request = { id: requestId, askRequestId: requestId };
    return { ...open, ...request, mode: "plan", questions: [], plan: asked };
  }
  if (ask?.kind === "question") {
    const { requestId, questions } = ask;
    return { ...open, id: requestId, askRequestId: requestId, mode: "ask", questions };
  }
  return plan ? { ...open, id: "plan", mode: "plan", questions: [], plan } : undefined;
}

interface PermissionProps {
  ask: FollowedAsk & { kind: "permission" };
  onAnswer: (optionId: string) => Promise<void>;
}

function Permission({ ask, onAnswer }: PermissionProps) {
  const sending = useSend();
  const { detail, options } = ask;
  const title = askTitle(ask);
  return (
    <AskCard
      label="Permission request"
      icon={ShieldQuestionMark}
      title={title}
      isOpen
      ending=""
      sending={sending}
    >
      {detail && <AskDetail text={detail} />}
      <div className={styles.links}>
        {options.map(({ id, label }) => (
          <SecondaryButton
            key={id}
            aria-description={spokenAsk(title, detail)}
            onClick={() => sending.send(() => onAnswer(id), COULD_NOT_SEND)}
          >
            {label}
          </SecondaryButton>
        ))}
      </div>
    </AskCard>
  );
}

interface SteeringProps {
  sessionId: string;
  onSteer: (text: string) => Promise<void>;
}

function Steering({ sessionId, onSteer }: SteeringProps) {
  const [error, setError] = useState<string>();
  const { text, setText, isSending, send } = useMessage(`steer:${sessionId}`, {
    onRefused: (failure) => setError(ipcSentence(failure, COULD_NOT_SEND)),
  });
  const words = text.trim();
  const steer = () => {
    if (words === "" || isSending) return;
    setError(undefined);
    void send(onSteer(words));
  };
  return (
    <>
      <div className={styles.steering}>
        <TextField
          label="Tell the agent"
          placeholder="Tell the agent something"
          maxLength={MAX_ANSWER}
          value={text}
          onValueChange={setText}
          onEnter={steer}
        />
        <SecondaryButton disabled={isSending || words === ""} onClick={steer}>
          Send
        </SecondaryButton>
      </div>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </>
  );
}
