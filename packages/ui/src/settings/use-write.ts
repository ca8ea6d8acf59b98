import { useState } from "react";
import type { SettingsResult } from "./settings-result.ts";

/** One write at a time, and why the last one was refused. */
export function useWrite() {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const run = async <Data>(
    write: () => Promise<SettingsResult<Data>>,
  ): Promise<SettingsResult<Data>> => {
    setBusy(true);
    setError(undefined);
    const result = await write();
    setBusy(false);
    if (!result.ok) setError(result.error);
    return result;
  };
  return { isBusy, error, run };
}
