import { readArguments } from "../arguments.ts";
import type { Command } from "../command.ts";

interface VerbHelp {
  /** What is typed after "quillmere", one line for each form. */
  forms: string[];
  does: string;
  /** What the forms alone do not say. */
  more?: readonly string[];
  /** What each option of the forms does. */
  options?: Readonly<Record<string, string>>;
}

const INTO = "the agent that the new session is for, such as codex";
const OWNER = "who shares the session, by the id that quillmere session teammates --json tells";

/** What a person types. */
const HELP: Readonly<Record<string, VerbHelp>> = {
  enable: {
    forms: [
      "enable [--local | --hosted] [--workspace <id>] [--share yes|no] [--move]",
      "enable --local --no-folder [--subscription yes|no]",
    ],
    does: "save the sessions of the repository you are in",
    options: {
      "--local": "save on this computer",
      "--hosted": "save to your hosted workspace",
      "--workspace": "which workspace gets the sessions; quillmere workspaces list names them",
      "--share": "whether teammates may read them through the repository's git remote",
      "--move": "the whole computer saves there from now on, with its earlier sessions",
      "--no-folder": "set up the computer only, without a repository",
      "--subscription": "whether the subscriptions of your agents may be used for summaries",
    },
  },
  disable: {
    forms: ["disable", "disable --repository <path>"],
    does: "stop saving, everywhere or in one repository",
    more: ["Without --repository the whole computer is turned off. What was saved stays."],
    options: { "--repository": "stop in this repository only" },
  },
  workspaces: {
    forms: ["workspaces list", "workspaces add|remove personal|<id>"],
    does: "choose where a repository saves on this computer",
  },
  import: {
    forms: ["import [--here] [--since 30d]"],
    does: "bring in the sessions of the last 30 days",
    options: {
      "--here": "only those of the repository you are in",
      "--since": "how far back; 30d is all there is",
    },
  },
  why: {
    forms: [
      "why <commit> | <path:line> | #<pull request>",
      "why <target> --open <number>",
      "why <target> --fork <number> [--into <agent>]",
    ],
    does: "find the sessions behind a change",
    options: {
      "--open": "print the session with this number in the list",
      "--fork": "go on from that session in a new one of your own",
      "--into": INTO,
    },
  },
  fork: {
    forms: ["fork <session> [--at <message>] [--owner <id>] [--into <agent>]"],
    does: "go on from a session in a new one",
    options: {
      "--at": "the last message that the new session keeps, by its event id",
      "--owner": OWNER,
      "--into": INTO,
    },
  },
  tui: {
    forms: ["tui <session>"],
    does: "follow a session in this terminal",
    more: [
      "The beginning of its id will do. A line that you type goes to its agent; Ctrl+C leaves.",
    ],
  },
  session: {
    forms: ["session teammates [--cached]", "session open <session> [--owner <id>]"],
    does: "read what teammates share",
    options: {
      "--cached": "what the last look found, without asking the git remote",
      "--owner": OWNER,
    },
  },
  memory: {
    forms: [
      "memory key list",
      "memory key new|use|show <name>",
      "memory key add -",
      'memory teammates "<words>"',
      "memory share",
    ],
    does: "team keys, and what teammates remember",
    more: [
      "What you share through a git remote is sealed with a team key. new makes one, show prints it",
      "for you to hand over, add takes one from a teammate, and use is for the repository you are in.",
    ],
  },
  team: {
    forms: [
      "team teams | create <name> | use <id> | rename [--team <id>] <name>",
      "team invite [--team <id>] <email> | invitations | revoke <id>",
      "team invited | accept <id>",
      "team sharing on|off|status",
      "team watchers allow|deny <name> [--steer]",
    ],
    does: "your Local teams",
    options: {
      "--team": "another team than the one that this computer shares with",
      "--steer": "they may also write to your agents",
    },
  },
  runtime: {
    forms: [
      "runtime [--pause | --resume]",
      "runtime approvals | harnesses | reset",
      "runtime approve <owner/name> --harness <id> --mode <mode>",
      "runtime approve <owner/name> --harness <id> --run <request>",
      "runtime revoke <owner/name> --harness <id>",
      "runtime decline <session>",
    ],
    does: "take runs on this computer",
    more: [
      "The first run of an agent in a repository waits for your yes: approve it, or decline it.",
    ],
    options: {
      "--pause": "take no runs until you resume",
      "--resume": "take runs again",
      "--harness": "the agent, by the id that quillmere runtime harnesses --json tells",
      "--run": "this run may skip its agent's permission checks; runtime prints its id",
      "--mode": "what it may do without asking, such as default, acceptEdits or plan",
    },
  },
  watch: { forms: ["watch"], does: "save this repository's sessions until you stop it" },
  local: { forms: ["local start|stop|status"], does: "the daemon that keeps your work" },
  issue: {
    forms: ["issue sync [--all]"],
    does: "share issues through the repository",
    options: { "--all": "in every repository that is saved on this computer" },
  },
  login: {
    forms: ["login [--api <address>]"],
    does: "sign in to a hosted service",
    options: { "--api": "the service; once you signed in there it is remembered" },
  },
  logout: { forms: ["logout"], does: "sign out" },
  promote: { forms: ["promote"], does: "see what a repository would send to the service" },
  telemetry: { forms: ["telemetry [on|off]"], does: "what is counted, and whether" },
  update: { forms: ["update"], does: "install the newest release" },
  help: { forms: ["help [<command>]"], does: "tell what there is, or more about one command" },
};

/** What only programs call is told when somebody asks for it. */
const FOR_PROGRAMS: Readonly<Record<string, VerbHelp>> = {
  "capture-tailer": {
    forms: ["capture-tailer [--if-older]"],
    does: "the daemon itself, which quillmere local start starts",
    options: { "--if-older": "only take over from one of an older release" },
  },
  hook: { forms: ["hook <agent>"], does: "called by an agent at each of its steps" },
  run: { forms: ["run <request>"], does: "one run, started by quillmere runtime" },
};

const WIDTH = Math.max(...Object.keys(HELP).map((verb) => verb.length)) + 2;

/** One screen about everything, or about one command. */
export const help: Command = async ({ args, print }) => {
  const [verb] = readArguments(args, { verb: "help", values: ["[a command]"] }).values;
  if (verb === undefined) {
    print("quillmere <command>\n");
    print(
      "Saves the sessions of your coding agents. Begin with quillmere enable in a repository.\n",
    );
    for (const [name, { does }] of Object.entries(HELP)) print(`  ${name.padEnd(WIDTH)}${does}`);
    print("\nquillmere help <command> tells more.");
    return;
  }
  const all = { ...HELP, ...FOR_PROGRAMS };
  const known = Object.hasOwn(all, verb) ? all[verb] : undefined;
  if (!known) throw new Error(`Unknown command ${verb}. Run quillmere help.`);
  for (const form of known.forms) print(`quillmere ${form}`);
  print(`\n${known.does.charAt(0).toUpperCase()}${known.does.slice(1)}.`);
  for (const line of known.more ?? []) print(line);
  const options = Object.entries(known.options ?? {});
  const width = Math.max(...options.map(([name]) => name.length)) + 2;
  if (options.length > 0) print("");
  for (const [name, does] of options) print(`  ${name.padEnd(width)}${does}`);
};
