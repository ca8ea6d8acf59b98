import { useState } from "react";
import type { SettingsResult } from "./settings-result.ts";

/** One write at a time, and in words what came of the last one. */
export function useNoted() {
  const [isBusy, setBusy] = useState(false);
  const [news, setNews] = useState<{ tone: "done" | "fail"; words: string }>();
  const run = async <Data>(
    write: () => Promise<SettingsResult<Data>>,
    wordsOf: (data: Data) => string,
  ): Promise<SettingsResult<Data>> => {
    setBusy(true);
    setNews(undefined);
    const result = await write();
    setBusy(false);
    setNews(
      result.ok
        ? { tone: "done", words: wordsOf(result.data) }
        : { tone: "fail", words: result.error },
    );
    return result;
  };
  return { isBusy, news, run };
}
