import { z } from "zod";

/** A list whose reader drops each entry that it does not understand. */
export function understoodList<Entry extends z.ZodType>(entry: Entry) {
  return z.array(z.unknown()).transform((candidates) =>
    candidates.flatMap((candidate): z.output<Entry>[] => {
      const read = entry.safeParse(candidate);
      return read.success ? [read.data] : [];
    }),
  );
}
