import type { EnablePlan, EnableProgress } from "@quillmere/schema/bridge/repositories.ts";
import { plural } from "@quillmere/schema/words.ts";

/** How far one repository is, as the line under its name. */
export function turningOnLine(progress?: EnableProgress): string {
  switch (progress?.phase) {
    case undefined:
      return "Waiting";
    case "failed":
      return "Could not be turned on";
    case "enabling":
      return "Turning on";
    case "importing":
      return "Saved from now on. Bringing in earlier sessions";
    case "enabled":
      return "Saved from now on";
    case "imported":
      return `Saved from now on. ${importedWords(progress)}`;
  }
}

function importedWords({ background, message, imported = 0 }: EnableProgress): string {
  if (background) return "Bringing in earlier sessions in the background";
  if (message) return "Earlier sessions could not be brought in";
  if (imported === 0) return "No earlier sessions to bring in";
  return `Brought in ${plural(imported, "earlier session")}`;
}

/** What became of the earlier sessions; undefined when nobody asked for them. */
export function turnedOnSummary(
  { history }: Pick<EnablePlan, "history">,
  reports: readonly EnableProgress[],
): string | undefined {
  const imports = reports.filter(({ phase }) => phase === "imported");
  if (!history || imports.length === 0) return undefined;
  const total = imports.reduce((sum, { imported = 0 }) => sum + imported, 0);
  const isComing = imports.some(({ background }) => background);
  const failures = imports.filter(({ message }) => message).length;
  const cameIn =
    total === 0
      ? "There were no earlier sessions to bring in."
      : `Brought in ${plural(total, "earlier session")} from the last 30 days.`;
  const first = isComing
    ? "Earlier sessions from the last 30 days are coming in now. They show up in Sessions as they arrive."
    : cameIn;
  if (failures === 0) return first;
  const where = failures === 1 ? "one repository" : `${failures} repositories`;
  const failed = `Earlier sessions from ${where} could not be brought in. New sessions there are still saved.`;
  return total === 0 && !isComing ? failed : `${first} ${failed}`;
}
