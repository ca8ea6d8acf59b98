type Part = (...values: never[]) => unknown;

/**
 * The source text of a function that runs in a page. It gets its settings and other such
 * functions; none of them may use anything else from outside.
 */
export function pageScript<Settings, Parts extends Record<string, Part>>(
  main: (settings: Settings, parts: Parts) => void,
  settings: Settings,
  parts: Parts,
): string {
  const named = Object.entries(parts).map(([name, part]) => `${name}: ${part}`);
  return `(${main})(${JSON.stringify(settings)}, { ${named.join(",\n")} });`;
}
