/** Answers whether the clipboard took the text. A refusal is quiet: a menu has nowhere to say it. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}
