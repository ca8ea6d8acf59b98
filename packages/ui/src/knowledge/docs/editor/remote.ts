/** A change with this mark came with the doc's text: "news" of somebody else, or a "step" back or forth. */
export const REMOTE = "quillmereRemote";
