/** "ada.moreno@example.com" gives "AM", "This device" gives "TD". */
export function badgeInitials(label: string): string {
  const [name = ""] = label.split("@", 1);
  const [first, second] = name.split(/[\s._-]+/).filter(Boolean);
  return (letterOf(first) + letterOf(second)).toUpperCase() || "?";
}

const letterOf = (word = "") => [...word][0] ?? "";
