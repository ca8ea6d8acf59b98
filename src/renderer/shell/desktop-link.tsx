import type { LinkProps } from "@quillmere/ui/links/link.tsx";
import type { MouseEvent } from "react";
import { openHref } from "../lib/open-entries.ts";
import { useBridge, useNavigate } from "./shell-context.ts";

const MIDDLE_BUTTON = 1;

/** Every link inside the window. Its address still shows on hover and can be copied. */
export function DesktopLink({ href, onClick, onAuxClick, ...rest }: LinkProps) {
  const navigate = useNavigate();
  const bridge = useBridge();
  const follow = (event: MouseEvent, isAside: boolean) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    openHref(href, { navigate, bridge }, isAside ? { newTab: true, background: true } : {});
  };
  return (
    <a
      {...rest}
      href={href}
      onClick={(event) => {
        onClick?.(event);
        follow(event, event.metaKey || event.ctrlKey);
      }}
      onAuxClick={(event) => {
        onAuxClick?.(event);
        if (event.button === MIDDLE_BUTTON) follow(event, true);
      }}
    />
  );
}
