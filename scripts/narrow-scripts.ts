import type { Plugin } from "vite";

/**
 * A script with one letter beyond Latin-1 takes twice the memory and longer to load, and each thread
 * has its own copy. As an escape the letter means the same.
 */
export const narrowScripts: Plugin = {
  name: "narrow-scripts",
  generateBundle(_options, bundle) {
    for (const part of Object.values(bundle)) {
      if (part.type === "chunk") part.code = part.code.replace(/[\u0080-\uffff]/g, escaped);
    }
  },
};

const escaped = (letter: string) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`;
