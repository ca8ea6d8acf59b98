/** "?" and the fields that are set, form-encoded in their order; nothing when none is. */
export function formQuery(fields: Record<string, string | undefined>): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(fields)) if (value) query.set(name, value);
  return query.size > 0 ? `?${query}` : "";
}
