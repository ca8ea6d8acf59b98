/**
 * Nothing beside the layer can be pressed or get the focus, not even a screen behind it that asks for
 * it while somebody types here. Answers how to let go.
 */
export function holdOthers(layer: Element | null): () => void {
  const others = [...document.body.children].filter(
    (other) => !other.contains(layer) && !other.hasAttribute("inert"),
  );
  for (const other of others) other.setAttribute("inert", "");
  return () => {
    for (const other of others) other.removeAttribute("inert");
  };
}
