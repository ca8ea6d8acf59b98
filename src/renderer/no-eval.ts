import { config } from "zod";

// zod else tries whether it may make code from text, which the page's policy refuses and reports.
config({ jitless: true });
