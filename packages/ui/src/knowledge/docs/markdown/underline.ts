/**
 * Underlined text, with the text as its group. It begins and ends at words, so that "C++ and C++"
 * underlines nothing.
 */
export const UNDERLINE = String.raw`\+\+([^\s+](?:[^\n]*?[^\s+])?)\+\+(?!\+)`;
