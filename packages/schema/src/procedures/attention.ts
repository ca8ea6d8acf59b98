import { type AttentionQueue, AttentionQueueRequest } from "../attention.ts";
import { query } from "./procedure.ts";

export const attentionProcedures = {
  "attention.queue": query(AttentionQueueRequest).answers<AttentionQueue>(),
};
