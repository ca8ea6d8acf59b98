import type { ToolResultBlock } from "../session/tool-call.ts";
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

/** The working copy for one batch of inputs. The state that it is made from stays as it is. */
export class Draft {
  run: ConversationRun;
  sessionEnded: ConversationState["sessionEnded"];
  aliveAt: string;
  agent: string | undefined;
  root: string | undefined;
  readonly items: ConversationItem[];
  readonly #from: ConversationState;
  readonly #seen = new Map<string, true>();
  readonly #steps = new Map<string, StepPlace>();
  readonly #messages = new Map<string, number>();
  readonly #questions = new Map<string, number>();
  readonly #permissions = new Map<string, number>();
  #plan: number | undefined;
  readonly #open: Set<number>;
  readonly #orphans: Map<string, ToolResultBlock>;
  readonly #receipts: Map<string, Receipt>;
  /** The step lists that this batch may still add to, by their items' places. */
  readonly #ownSteps = new Map<number, ActivityStep[]>();

  constructor(from: ConversationState) {
    this.#from = from;
    this.items = [...from.items];
    this.run = from.run;
    this.sessionEnded = from.sessionEnded;
    this.aliveAt = from.aliveAt;
    this.agent = from.agent;
    this.root = from.root;
    this.#plan = from.plan;
    this.#open = new Set(from.open);
    this.#orphans = new Map(from.orphanResults);
    this.#receipts = new Map(from.receipts);
  }

  finish(): ConversationState {
    const { items, run, sessionEnded, aliveAt, agent, root } = this;
    return {
      ...{ items, run, sessionEnded, aliveAt, agent, root },
      seen: this.#from.seen.with(this.#seen),
      stepIndex: this.#from.stepIndex.with(this.#steps),
      messageIndex: this.#from.messageIndex.with(this.#messages),
      questionIndex: this.#from.questionIndex.with(this.#questions),
      permissionIndex: this.#from.permissionIndex.with(this.#permissions),
      plan: this.#plan,
      open: [...this.#open],
      orphanResults: this.#orphans,
      receipts: this.#receipts,
    };
  }

  /** False when the input was applied before. */
  isNew(inputId: string): boolean {
    if (this.#seen.has(inputId) || this.#from.seen.get(inputId)) return false;
    this.#seen.set(inputId, true);
    return true;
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
    if (this.#messagePlace(messageId) === undefined) this.#messages.set(messageId, place);
  }

  receiptOf(messageId: string): Receipt | undefined {
    return this.#receipts.get(messageId);
  }

  deliver(messageId: string, receipt: Receipt): void {
    this.#receipts.set(messageId, receipt);
    const place = this.#messagePlace(messageId);
    const message = place === undefined ? undefined : this.items[place];
    if (place === undefined || message?.kind !== "message") return;
    this.items[place] = { ...message, delivered: receipt };
  }

  placeOfStep(toolUseId: string): StepPlace | undefined {
    return this.#steps.get(toolUseId) ?? this.#from.stepIndex.get(toolUseId);
  }

  indexStep(toolUseId: string, place: StepPlace): void {
    this.#steps.set(toolUseId, place);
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
    const place = this.#questions.get(requestId) ?? this.#from.questionIndex.get(requestId);
    const item = place === undefined ? undefined : this.items[place];
    return item?.kind === "question" ? item : undefined;
  }

  permission(requestId: string): PermissionItem | undefined {
    const place = this.#permissions.get(requestId) ?? this.#from.permissionIndex.get(requestId);
    const item = place === undefined ? undefined : this.items[place];
    return item?.kind === "permission" ? item : undefined;
  }

  /** Adds a question or a permission, or puts it in the place of the one with its id. */
  putCard(card: QuestionItem | PermissionItem): number {
    const [known, index, id] =
      card.kind === "question"
        ? [this.#from.questionIndex, this.#questions, card.id]
        : [this.#from.permissionIndex, this.#permissions, card.requestId];
    const place = index.get(id) ?? known.get(id) ?? this.add(card);
    this.items[place] = card;
    index.set(id, place);
    if (card.state === "open") this.#open.add(place);
    else this.#open.delete(place);
    return place;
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

  #messagePlace(messageId: string): number | undefined {
    return this.#messages.get(messageId) ?? this.#from.messageIndex.get(messageId);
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
