const TYPES = /^image\/(?:png|jpeg|webp|gif)$/;
const MAX_BYTES = 256 * 1024;
const TIMEOUT_MS = 10_000;

/** Downloads a small picture as a data address, since pages load nothing from outside. */
export async function loadPicture(
  address: string,
  fetch: typeof globalThis.fetch = globalThis.fetch,
): Promise<string | null> {
  if (URL.parse(address)?.protocol !== "https:") return null;
  try {
    const signal = AbortSignal.timeout(TIMEOUT_MS);
    const response = await fetch(address, { signal, redirect: "error" });
    const type = response.headers.get("content-type")?.split(";")[0]?.trim().toLowerCase() ?? "";
    if (!response.ok || !TYPES.test(type) || !response.body) return null;
    const chunks: Uint8Array[] = [];
    let size = 0;
    for await (const chunk of response.body) {
      size += chunk.length;
      if (size > MAX_BYTES) return null;
      chunks.push(chunk);
    }
    return `data:${type};base64,${Buffer.concat(chunks).toString("base64")}`;
  } catch {
    return null;
  }
}
