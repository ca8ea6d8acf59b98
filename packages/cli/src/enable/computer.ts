import {
  backendFacts,
  currentBackend,
  writeBackendRecord,
} from "@quillmere/api-client/backend-choice.ts";
import { changeCaptureMoves } from "@quillmere/api-client/capture-moves.ts";
import type { BackendKind } from "@quillmere/api-client/local-device.ts";
import { changeWorkspacesFile } from "@quillmere/api-client/workspaces-file.ts";
import type { Environment } from "@quillmere/computer/environment.ts";

const PLACES = { local: "Quillmere Local", hosted: "your hosted workspace" } as const;

export interface ComputerChoice {
  asked: BackendKind;
  /** The person confirmed that the whole computer moves. */
  move: boolean;
  /** Who asked: "desktop", or a person's own flag. */
  via: string;
}

export interface ChosenBackend {
  hasMoved: boolean;
  /** Where the computer goes on saving, when it does not do what was asked. */
  stays?: BackendKind;
}

/** Notes where this computer saves to. It stays where it is unless a move was confirmed. */
export function chooseBackend(
  { asked, move, via }: ComputerChoice,
  env: Environment,
  now: () => number,
): ChosenBackend {
  const facts = backendFacts({ ...env, QUILLMERE_BACKEND: undefined });
  const current = currentBackend(facts)?.kind;
  const stays = current !== undefined && current !== asked && !move;
  const kind = stays ? current : asked;
  const isMove = current !== undefined && current !== kind;
  if (isMove) {
    // Every repository goes along, also one that was turned on for the other place.
    changeWorkspacesFile(env, ({ backends: _backends, ...file }) => file, now);
    const at = new Date(now()).toISOString();
    const entry = { at, from: current, to: kind, via };
    changeCaptureMoves(env, (file) => ({ ...file, moves: [...file.moves, entry] }), now);
  }
  // Without a record a new Local device alone would turn a hosted computer to Local.
  const isRecorded = facts.recorded?.kind === kind && facts.recorded.reason === "flag";
  if (!isRecorded) {
    writeBackendRecord({ kind, reason: "flag", ...(isMove && { by: { via } }) }, env, now);
  }
  return { hasMoved: isMove, ...(stays && { stays: current }) };
}

/** Says where everything goes when what was asked for moves one repository, or nothing. */
export function stayingSentence(computer: BackendKind, root: string | undefined): string {
  const [place, other] = [PLACES[computer], PLACES[computer === "local" ? "hosted" : "local"]];
  return root
    ? `This computer keeps saving to ${place}. Only ${root} saves to ${other} from now on.`
    : `This computer keeps saving to ${place}. Add --move to change that.`;
}
