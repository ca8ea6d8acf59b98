import type { Plugin } from "vite";

/**
 * Each thread keeps the whole text of its script. With one letter beyond Latin-1 that takes twice the
 * memory and longer to load: as an escape the letter means the same. Comments are left out.
 */
export const narrowScripts: Plugin = {
  name: "narrow-scripts",
  outputOptions: (options) => ({ ...options, comments: false }),
  generateBundle(_options, bundle) {
    for (const part of Object.values(bundle)) {
      if (part.type === "chunk") part.code = part.code.replace(/[\u0080-\uffff]/g, escaped);
    }
  },
};

const escaped = (letter: string) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`;
