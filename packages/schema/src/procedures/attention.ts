import { type AttentionQueue, AttentionQueueRequest } from "../attention.ts";
import { neverBatched, query } from "./procedure.ts";

export const attentionProcedures = {
  "attention.queue": neverBatched(query(AttentionQueueRequest).answers<AttentionQueue>()),
};
