import { z } from "zod";
import { offer } from "./offer.ts";

export const saveDoc = offer({
  description: "Proposes a new Knowledge doc.",
  input: z.object({
    title: z.string().trim().min(1).max(200),
    text: z.string().trim().min(1).max(100_000).describe("Markdown, without the title."),
  }),
  make: async (_ask, { title, text }) => ({
    input: { title, text },
    card: {
      title: "Save a doc",
      fields: [{ label: "Title", value: title }],
      body: { label: "Text", text },
    },
  }),
});
