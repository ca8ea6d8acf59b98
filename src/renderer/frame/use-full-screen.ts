import { useEffect, useState } from "react";
import { follow } from "../lib/follow.ts";
import { useBridge } from "../shell/shell-context.ts";

export function useFullScreen(): boolean {
  const { window } = useBridge();
  const [isFullScreen, setFullScreen] = useState(false);
  useEffect(() => follow(window.onFullScreen, window.isFullScreen, setFullScreen), [window]);
  return isFullScreen;
}
