import { z } from "zod";
import { inSession, trimmed } from "./fields.ts";

export const PREVIEW_URL_MAX = 2000;

/** Why a link cannot be a preview, as a sentence for the agent or person who gave it. */
export function previewUrlProblem(raw: string): string | undefined {
  const url = URL.parse(raw);
  if (!url) {
    return "A preview link must be a full URL, like https://my-branch.preview.example.com.";
  }
  if (raw.length > PREVIEW_URL_MAX) {
    return `A preview link may be up to ${PREVIEW_URL_MAX} characters.`;
  }
  if (url.protocol !== "https:" && url.protocol !== "http:") {
    return "A preview link must start with https:// (or http:// for a local address).";
  }
  if (url.username || url.password) {
    return "A preview link cannot carry a username or password.";
  }
  if (url.protocol === "http:" && !isLocalHost(url.hostname)) {
    return "Use https:// for a preview link that is not on this machine.";
  }
  return undefined;
}

function isLocalHost(hostname: string): boolean {
  const host = hostname.replace(/^\[|\]$/g, "").toLowerCase();
  return (
    host === "localhost" ||
    host.endsWith(".localhost") ||
    host === "::1" ||
    host === "0.0.0.0" ||
    /^127(?:\.\d+){3}$/.test(host)
  );
}

export const PreviewRole = z.enum(["after", "before"]);
export type PreviewRole = z.infer<typeof PreviewRole>;

export const PreviewUrl = z
  .string()
  .trim()
  .superRefine((url, context) => {
    const problem = previewUrlProblem(url);
    if (problem) context.addIssue(problem);
  });
export type PreviewUrl = z.infer<typeof PreviewUrl>;

export const PreviewAdded = z.object({
  ...inSession,
  previewId: z.guid(),
  url: PreviewUrl,
  role: PreviewRole,
  label: trimmed(1, 120).optional(),
});
export type PreviewAdded = z.infer<typeof PreviewAdded>;

export const PreviewRemoved = z.object({ ...inSession, previewId: z.guid() });
export type PreviewRemoved = z.infer<typeof PreviewRemoved>;
