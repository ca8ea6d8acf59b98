import { stat } from "node:fs/promises";
import type { Json } from "../harness/json.ts";

/** Where OpenCode keeps its records: newer versions in a database, older ones in small files. */
export interface OpenCodeStore {
  /** What changes when a session does. */
  path: string;
  /** Folders in which changes show. */
  folders(): Promise<string[]>;
  sessions(): Promise<OpenCodeSession[]>;
  changes(session: string, since: number): Promise<OpenCodeChanges>;
}

export interface OpenCodeSession {
  id: string;
  changedAt: number;
  /** Differs whenever there may be something new. */
  stamp: string;
}

/** What changed at or after a time, each kind in the order of its ids. */
export interface OpenCodeChanges {
  session: OpenCodeChange[];
  messages: OpenCodeChange[];
  parts: OpenCodeChange[];
}

export interface OpenCodeChange {
  at: number;
  record: Json;
}

/** 0 for what is not there. */
export async function changeTime(path: string): Promise<number> {
  return (await stat(path).catch(() => undefined))?.mtimeMs ?? 0;
}
