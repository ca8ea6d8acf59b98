const BYTES = 100 * 1024 * 1024;
const DAY_MS = 24 * 60 * 60 * 1000;
const MORE_LINES = Array.from(
  { length: 150 },
  (_, index) => `  const tide${index} = tides.at(${index}) ?? describe(day, "${index}");\n`,
).join("");

/**
 * For measures: 100 MB of a session's file. The same work day after day, with ids of its own each time,
 * up to the day of the made-up session. That one reads files of ten lines; here they have 160, since
 * files fill most of a true transcript.
 */
export function longTranscript(text: string): string {
  const round = text.trim().split("\n").map(withLongFiles).join("");
  const days = Math.ceil(BYTES / round.length);
  const rounds = Array.from({ length: days }, (_, index) => {
    const own = index.toString(16).padStart(4, "0");
    const daysBefore = days - 1 - index;
    const earlier = (at: string) => new Date(Date.parse(at) - daysBefore * DAY_MS).toISOString();
    return round
      .replaceAll(/"(uuid|parentUuid)":"[0-9a-f]{4}/g, `"$1":"${own}`)
      .replaceAll("toolu_01", `toolu_${own}`)
      .replaceAll(/"timestamp":"([^"]+)"/g, (_all, at) => `"timestamp":"${earlier(at)}"`);
  });
  return rounds.join("");
}

/** One line of a transcript, with files of a true length in it. */
export function withLongFiles(line: string): string {
  const record = JSON.parse(line);
  const { originalFile, file } = Object(record.toolUseResult);
  if (originalFile) record.toolUseResult.originalFile += MORE_LINES;
  if (file) {
    file.content += MORE_LINES;
    record.message.content[0].content += MORE_LINES;
  }
  return `${JSON.stringify(record)}\n`;
}
