/** Where the app's own update stands. */
export type UpdateStatus =
  | { status: "idle" }
  | { status: "disabled"; reason: string }
  | { status: "checking" }
  /** Found, and downloading by itself. */
  | { status: "available"; version: string }
  /** A whole number from 0 to 100. */
  | { status: "downloading"; percent: number }
  /** macOS only: on disk, but a quit would not install it yet. */
  | { status: "preparing"; version: string }
  | { status: "ready"; version: string }
  | { status: "error"; message: string };
