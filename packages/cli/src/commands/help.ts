import { readArguments } from "../arguments.ts";
import type { Command } from "../command.ts";

interface VerbHelp {
  /** What is typed after "quillmere", one line for each form. */
  forms: string[];
  does: string;
}

/** What a person types. */
const HELP: Readonly<Record<string, VerbHelp>> = {
  enable: {
    forms: [
      "enable [--local | --hosted] [--workspace <id>] [--share yes|no] [--move]",
      "enable --local --no-folder [--subscription yes|no]",
    ],
    does: "save the sessions of the repository you are in",
  },
  disable: {
    forms: ["disable", "disable --repository <path>"],
    does: "stop saving, everywhere or in one repository",
  },
  workspaces: {
    forms: ["workspaces list", "workspaces add|remove personal|<id>"],
    does: "choose where a repository saves on this computer",
  },
  import: {
    forms: ["import [--here] [--since 30d]"],
    does: "bring in the sessions of the last 30 days",
  },
  why: {
    forms: [
      "why <commit> | <path:line> | #<pull request>",
      "why <target> --open <number>",
      "why <target> --fork <number> [--into <agent>]",
    ],
    does: "find the sessions behind a change",
  },
  fork: {
    forms: ["fork <session> [--at <message>] [--owner <id>] [--into <agent>]"],
    does: "go on from a session in a new one",
  },
  tui: { forms: ["tui <session>"], does: "follow a session in this terminal" },
  session: {
    forms: ["session teammates [--cached]", "session open <session> --owner <id>"],
    does: "read what teammates share",
  },
  memory: {
    forms: [
      "memory key list",
      "memory key new|use|show <name>",
      "memory key add -",
      "memory teammates <words>",
    ],
    does: "team keys, and what teammates remember",
  },
  team: {
    forms: [
      "team teams | create <name> | use <id> | rename <name>",
      "team invite <email> | invitations | revoke <id>",
      "team invited | accept <id>",
      "team sharing on|off|status",
      "team watchers allow|deny <name> [--steer]",
    ],
    does: "your Local teams",
  },
  runtime: {
    forms: [
      "runtime [--pause | --resume]",
      "runtime approvals | harnesses | reset",
      "runtime approve <owner/name> --harness <id> --mode <mode>",
      "runtime revoke <owner/name> --harness <id>",
    ],
    does: "take runs on this computer",
  },
  watch: { forms: ["watch"], does: "save this repository's sessions until you stop it" },
  local: { forms: ["local start|stop|status"], does: "the daemon that keeps your work" },
  issue: { forms: ["issue sync"], does: "share issues through the repository" },
  login: { forms: ["login [--api <address>]"], does: "sign in to a hosted service" },
  logout: { forms: ["logout"], does: "sign out" },
  promote: { forms: ["promote"], does: "see what a repository would send to the service" },
  telemetry: { forms: ["telemetry [on|off]"], does: "what is counted, and whether" },
  update: { forms: ["update"], does: "install the newest release" },
};

/** What only programs call is told when somebody asks for it. */
const FOR_PROGRAMS: Readonly<Record<string, VerbHelp>> = {
  "capture-tailer": {
    forms: ["capture-tailer [--if-older]"],
    does: "the daemon itself, which quillmere local start starts",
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
    for (const [name, { does }] of Object.entries(HELP)) print(`  ${name.padEnd(WIDTH)}${does}`);
    print("\nquillmere help <command> tells more.");
    return;
  }
  const all = { ...HELP, ...FOR_PROGRAMS };
  const known = Object.hasOwn(all, verb) ? all[verb] : undefined;
  if (!known) throw new Error(`Unknown command ${verb}. Run quillmere help.`);
  for (const form of known.forms) print(`quillmere ${form}`);
  print(`\n${known.does.charAt(0).toUpperCase()}${known.does.slice(1)}.`);
};
