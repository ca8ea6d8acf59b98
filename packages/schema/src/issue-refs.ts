import { z } from "zod";

/** The letter in front of a workspace's own refs. */
export const IssuePrefix = z.string().regex(/^[A-Z]$/, "an issue prefix is one letter, A to Z");
export type IssuePrefix = z.infer<typeof IssuePrefix>;

/** "W-12", or "W-4ABC-12" for an issue that a computer made by itself. */
export const ItemRef = z
  .string()
  .regex(/^[A-Z]-(?:[0-9][A-Z]{3}-)?\d+$/, "item ref must be <letter>-<n>");
export type ItemRef = z.infer<typeof ItemRef>;

/** "W-12": the ref that the hosted workspace gives. */
export const WorkspaceItemRef = z.string().regex(/^[A-Z]-\d+$/);
export type WorkspaceItemRef = z.infer<typeof WorkspaceItemRef>;

const DEVICE_REF = /^[A-Z]-[0-9][A-Z]{3}-\d+$/;

/** "W-4ABC-12": the device's tag keeps two computers from making one ref. */
export const DeviceItemRef = z
  .string()
  .regex(DEVICE_REF, "device item ref must be <letter>-<tag>-<n>");
export type DeviceItemRef = z.infer<typeof DeviceItemRef>;

/** "ENG-42", as a tracker writes it. */
export const ExternalItemRef = z
  .string()
  .regex(/^[A-Z][A-Z0-9]{1,9}-\d+$/, "external item ref must be <KEY>-<n>");
export type ExternalItemRef = z.infer<typeof ExternalItemRef>;

const SHORT_REF = /^[A-Z][A-Z0-9]{0,9}-[1-9][0-9]{0,6}$/;

/** An issue as a doc names it: of our own, made on a computer or not, or a tracker's. */
export const DocIssueRef = z
  .string()
  .refine((ref) => SHORT_REF.test(ref) || DEVICE_REF.test(ref), "an issue ref, like W-12");
export type DocIssueRef = z.infer<typeof DocIssueRef>;
