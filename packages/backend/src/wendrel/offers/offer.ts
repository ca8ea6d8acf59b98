import type { WendrelCard } from "@quillmere/schema/assistant.ts";
import type { z } from "zod";
import type { Ask } from "../reads/read.ts";

/** From where somebody asks, and when. */
export interface Asker {
  /** The machine that the window runs on. */
  thisRuntimeId?: string;
  now: number;
}

/** What a card stands for: applied, exactly this is done. */
export interface Proposed {
  input: Record<string, unknown>;
  card: WendrelCard;
}

/** A change that the assistant may suggest. It only reads to make the card. */
export interface Offer {
  description: string;
  input: z.ZodType;
  make(ask: Ask, input: unknown, asker: Asker): Promise<Proposed>;
}

interface OfferOf<Input extends z.ZodType> {
  description: string;
  input: Input;
  make(ask: Ask, input: z.output<Input>, asker: Asker): Promise<Proposed>;
}

export function offer<Input extends z.ZodType>({ make, ...rest }: OfferOf<Input>): Offer {
  return { ...rest, make: (ask, input, asker) => make(ask, rest.input.parse(input), asker) };
}
