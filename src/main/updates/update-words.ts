/**
 * Turns an update error into a sentence for the person: the first pattern in the table that
 * matches its message decides, and a message that matches none gets a general sentence.
 */
const TRY_LATER = "Quillmere will try again later.";

const SENTENCES: [RegExp, string][] = [
  [
    /sha512 checksum mismatch/i,
    "The downloaded update failed its checksum, so it was not installed.",
  ],
  [
    /signature|not signed/i,
    "The update's signature did not match this app, so it was not installed.",
  ],
  [/ENOTFOUND|ECONNREFUSED|ETIMEDOUT|net::/i, `Could not reach the update server. ${TRY_LATER}`],
];

export function updateErrorMessage(error: Error): string {
  const known = SENTENCES.find(([pattern]) => pattern.test(error.message));
  return known?.[1] ?? `Checking for updates failed. ${TRY_LATER}`;
}
