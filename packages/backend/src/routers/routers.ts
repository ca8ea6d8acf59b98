import { agentsRouter } from "./agents.ts";
import { attachmentsRouter } from "./attachments.ts";
import { attentionRouter } from "./attention.ts";
import { authRouter } from "./auth.ts";
import { briefsRouter } from "./briefs.ts";
import { captureRouter } from "./capture.ts";
import { commitsRouter } from "./commits.ts";
import { costsRouter } from "./costs.ts";
import { decisionsRouter } from "./decisions.ts";
import { devicesRouter } from "./devices.ts";
import { docsRouter } from "./docs.ts";
import { githubRouter } from "./github.ts";
import { graphRouter } from "./graph.ts";
import { healthRouter } from "./health.ts";
import { inboxRouter } from "./inbox.ts";
import { integrationsRouter } from "./integrations.ts";
import { issueShareRouter } from "./issue-share.ts";
import { issuesRouter } from "./issues.ts";
import { itemsRouter } from "./items.ts";
import { knowledgeRouter } from "./knowledge.ts";
import { localTeamsRouter } from "./local-teams.ts";
import { logRouter } from "./log.ts";
import { memoryRouter } from "./memory.ts";
import { metaRouter } from "./meta.ts";
import { modelKeysRouter } from "./model-keys.ts";
import { notesRouter } from "./notes.ts";
import { peopleRouter } from "./people.ts";
import { principalsRouter } from "./principals.ts";
import { projectsRouter } from "./projects.ts";
import { realtimeRouter } from "./realtime.ts";
import { repositoriesRouter } from "./repositories.ts";
import type { Router } from "./router.ts";
import { runtimesRouter } from "./runtimes.ts";
import { searchRouter } from "./search.ts";
import { sessionsRouter } from "./sessions.ts";
import { settingsRouter } from "./settings.ts";
import { storeRouter } from "./store.ts";
import { teamsRouter } from "./teams.ts";
import { terminalRouter } from "./terminal.ts";
import { toolsRouter } from "./tools.ts";
import { viewsRouter } from "./views.ts";
import { wendrelRouter } from "./wendrel.ts";
import { workspaceRouter } from "./workspace.ts";

/** Every group of procedures that this backend answers. */
const ROUTERS: Router[] = [
  agentsRouter,
  attachmentsRouter,
  attentionRouter,
  authRouter,
  briefsRouter,
  captureRouter,
  commitsRouter,
  decisionsRouter,
  costsRouter,
  devicesRouter,
  docsRouter,
  githubRouter,
  graphRouter,
  healthRouter,
  inboxRouter,
  integrationsRouter,
  issueShareRouter,
  issuesRouter,
  itemsRouter,
  knowledgeRouter,
  localTeamsRouter,
  logRouter,
  memoryRouter,
  metaRouter,
  modelKeysRouter,
  notesRouter,
  peopleRouter,
  principalsRouter,
  projectsRouter,
  realtimeRouter,
  repositoriesRouter,
  runtimesRouter,
  searchRouter,
  sessionsRouter,
  settingsRouter,
  teamsRouter,
  terminalRouter,
  toolsRouter,
  viewsRouter,
  wendrelRouter,
  workspaceRouter,
];

/** Where a procedure runs: see `Router`. */
type Place = Exclude<keyof Router, "before" | "after">;

export interface Handler {
  place: Place;
  /** Context, input and answer are those that the procedure's router states. */
  run<Answer>(context: object, input: unknown): Answer;
  before?(context: object, input: unknown): Promise<void>;
  after?(context: object, input: unknown, answer: unknown): void;
}

const HANDLERS = new Map([...ROUTERS, storeRouter].flatMap(handlersIn));

export function hasHandler(path: string): boolean {
  return HANDLERS.has(path);
}

/** Answered without credentials. */
export function isOpen(path: string): boolean {
  return HANDLERS.get(path)?.place === "open";
}

export function handlerOf(path: string): Handler {
  const handler = HANDLERS.get(path);
  if (!handler) throw new Error(`No router answers ${path}`);
  return handler;
}

function handlersIn(router: { [Part in keyof Router]?: object }): [string, Handler][] {
  const places: Place[] = ["main", "reader", "writer", "open"];
  const heralds = new Map(Object.entries(router.before ?? {}));
  const followers = new Map(Object.entries(router.after ?? {}));
  return places.flatMap((place) =>
    Object.entries(router[place] ?? {}).map(([path, run]): [string, Handler] => [
      path,
      { place, run, before: heralds.get(path), after: followers.get(path) },
    ]),
  );
}
