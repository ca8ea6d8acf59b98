/** The first of the private characters that mark places in a text. A doc never holds them. */
export const SENTINEL = 0xe000;
export const SENTINELS = /[\u{E000}-\u{E0FF}]/gu;
