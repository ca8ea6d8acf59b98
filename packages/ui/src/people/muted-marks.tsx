import { createContext, useContext } from "react";
import { AgentGlyph } from "../marks/agent.tsx";

/** Agents' marks and run pills of a person's page keep to the quiet ink. */
export const MutedMarks = createContext(false);

export const DeskMark = ({ agent }: { agent: string | undefined }) => (
  <AgentGlyph agent={agent} muted={useContext(MutedMarks)} />
);
