/** Sentences that several commands end with. */
export const NO_SERVICE =
  "This computer is not connected to a Quillmere service. Connect it with quillmere login --api <address>.";
export const SIGNED_OUT = "You are not signed in. Run quillmere login first.";
export const NOTHING_SAVED =
  "No repository is saved on this computer. Run quillmere enable in one.";
export const NOT_SET_UP = "This computer is not set up yet. Run quillmere enable in a repository.";
