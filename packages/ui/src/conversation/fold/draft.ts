import type {
  ActivityItem,
  ActivityStep,
  ConversationItem,
  PermissionItem,
  PlanItem,
  QuestionItem,
  Receipt,
} from "./item.ts";
import type { NoticeWords } from "./notices.ts";
import type { ConversationRun } from "./run.ts";
import type { ConversationState, StepPlace } from "./state.ts";
import type { ToolResultBlock } from "./tool-call.ts";

/** The working copy for one batch of inputs. The state that it is made from stays as it is. */
export class Draft {
  run: ConversationRun;
  sessionEnded: ConversationState["sessionEnded"];
  aliveAt: string;
  agent: string | undefined;
  root: string | undefined;
  otherFolders: readonly string[];
  readonly items: ConversationItem[];
  #seen: ConversationState["seen"];
  #steps: ConversationState["stepIndex"];
  #messages: ConversationState["messageIndex"];
  #questions: ConversationState["questionIndex"];
  #permissions: ConversationState["permissionIndex"];
  #plan: number | undefined;
  readonly #open: Set<number>;
  readonly #orphans: Map<string, ToolResultBlock>;
  readonly #receipts: Map<string, Receipt>;
  /** The step lists that this batch may still add to, by their items' places. */
  readonly #ownSteps = new Map<number, ActivityStep[]>();

  constructor(from: ConversationState) {
    this.#seen = from.seen;
    this.#steps = from.stepIndex;
    this.#messages = from.messageIndex;
    this.#questions = from.questionIndex;
    this.#permissions = from.permissionIndex;
    this.items = [...from.items];
    this.run = from.run;
    this.sessionEnded = from.sessionEnded;
    this.aliveAt = from.aliveAt;
    this.agent = from.agent;
    this.root = from.root;
    this.otherFolders = from.otherFolders;
    this.#plan = from.plan;
    this.#open = new Set(from.open);
    this.#orphans = new Map(from.orphanResults);
    this.#receipts = new Map(from.receipts);
  }

  finish(): ConversationState {
    const { items, run, sessionEnded, aliveAt, agent, root, otherFolders } = this;
    return {
      items,
      run,
      sessionEnded,
      aliveAt,
      agent,
      root,
      otherFolders,
      seen: this.#seen,
      stepIndex: this.#steps,
      messageIndex: this.#messages,
      questionIndex: this.#questions,
      permissionIndex: this.#permissions,
      plan: this.#plan,
      open: [...this.#open],
      orphanResults: this.#orphans,
      receipts: this.#receipts,
    };
  }

  /** False when the input was applied before. */
  isNew(inputId: string): boolean {
    const before = this.#seen;
    this.#seen = before.with(inputId, true);
    return this.#seen !== before;
  }

  /** Whether nobody is left to answer a card. */
  get isFinished(): boolean {
    return this.sessionEnded !== undefined || this.run.phase === "ended";
  }

  add(item: ConversationItem): number {
    return this.items.push(item) - 1;
  }

  notice(id: string, at: string, words: NoticeWords): void {
    this.add({ kind: "notice", id, at, actorPrincipalId: null, ...words });
  }

  /** A plan takes the place of the one before it. */
  addPlan(plan: PlanItem): number {
    const last = this.#plan === undefined ? undefined : this.items[this.#plan];
    if (this.#plan !== undefined && last?.kind === "plan") {
      this.items[this.#plan] = { ...last, superseded: true };
    }
    this.#plan = this.add(plan);
    return this.#plan;
  }

  /** A message that receipts may name. */
  nameMessage(messageId: string, place: number): void {
    this.#messages = this.#messages.with(messageId, place);
  }

  receiptOf(messageId: string): Receipt | undefined {
    return this.#receipts.get(messageId);
  }

  deliver(messageId: string, receipt: Receipt): void {
    this.#receipts.set(messageId, receipt);
    const place = this.#messages.get(messageId);
    const message = place === undefined ? undefined : this.items[place];
    if (place === undefined || message?.kind !== "message") return;
    this.items[place] = { ...message, delivered: receipt };
  }

  placeOfStep(toolUseId: string): StepPlace | undefined {
    return this.#steps.get(toolUseId);
  }

  indexStep(toolUseId: string, place: StepPlace): void {
    this.#steps = this.#steps.with(toolUseId, place);
  }

  /** Steps without a word between them share one item. */
  addStep(step: ActivityStep): void {
    const last = this.items.length - 1;
    const isGoingOn = this.items[last]?.kind === "activity";
    const item = isGoingOn ? last : this.add({ kind: "activity", id: step.id, steps: [] });
    const steps = this.#stepsAt(item);
    this.indexStep(step.id, { item, step: steps.push(step) - 1 });
  }

  stepAt({ item, step }: StepPlace): ActivityStep | undefined {
    const activity = this.items[item];
    return activity?.kind === "activity" ? activity.steps[step] : undefined;
  }

  setStep({ item, step }: StepPlace, changed: ActivityStep): void {
    this.#stepsAt(item)[step] = changed;
  }

  question(requestId: string): QuestionItem | undefined {
    const place = this.#questions.get(requestId);
    const item = place === undefined ? undefined : this.items[place];
    return item?.kind === "question" ? item : undefined;
  }

  permission(requestId: string): PermissionItem | undefined {
    const place = this.#permissions.get(requestId);
    const item = place === undefined ? undefined : this.items[place];
    return item?.kind === "permission" ? item : undefined;
  }

  /** Adds a question or a permission, or puts it in the place of the one with its id. */
  putCard(card: QuestionItem | PermissionItem): number {
    const isQuestion = card.kind === "question";
    const known = isQuestion ? this.#questions.get(card.id) : this.#permissions.get(card.requestId);
    const place = known ?? this.add(card);
    this.items[place] = card;
    if (isQuestion) this.#questions = this.#questions.with(card.id, place);
    else {
      this.#permissions = this.#permissions.with(card.requestId, place);
      this.#markCall(card);
    }
    if (card.state === "open") this.#open.add(place);
    else this.#open.delete(place);
    return place;
  }

  /** An agent asks under the id of the call that it wants to make. */
  #markCall({ requestId, state }: PermissionItem): void {
    const place = this.placeOfStep(requestId);
    const step = place && this.stepAt(place);
    if (!place || step?.status !== "pending") return;
    this.setStep(place, { ...step, unanswered: state !== "answered" });
  }

  openCards(): (QuestionItem | PermissionItem)[] {
    return [...this.#open].flatMap((place) => {
      const item = this.items[place];
      return item?.kind === "question" || item?.kind === "permission" ? [item] : [];
    });
  }

  /** Nobody is there any more to take an answer. */
  closeOpen(): void {
    for (const card of this.openCards()) {
      this.putCard(
        card.kind === "question" ? { ...card, state: "closed" } : { ...card, state: "expired" },
      );
    }
  }

  /** The first result of a call that has not come yet waits for it. */
  holdResult(result: ToolResultBlock): void {
    if (!this.#orphans.has(result.toolUseId)) this.#orphans.set(result.toolUseId, result);
  }

  takeHeldResult(toolUseId: string): ToolResultBlock | undefined {
    const held = this.#orphans.get(toolUseId);
    this.#orphans.delete(toolUseId);
    return held;
  }

  #stepsAt(place: number): ActivityStep[] {
    const own = this.#ownSteps.get(place);
    if (own) return own;
    const item = this.items[place];
    const steps = item?.kind === "activity" ? [...item.steps] : [];
    this.#ownSteps.set(place, steps);
    if (item?.kind === "activity") this.items[place] = { ...item, steps } satisfies ActivityItem;
    return steps;
  }
}
