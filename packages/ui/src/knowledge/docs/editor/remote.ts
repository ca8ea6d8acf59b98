/** A change with this mark came with the doc's text: somebody else's, or a step back or forth. */
export const REMOTE = "quillmereRemote";
