/** How texts name this computer. `platform` is the system's own word for itself. */
export const computerWord = (platform: string): "Mac" | "computer" =>
  platform === "darwin" ? "Mac" : "computer";
