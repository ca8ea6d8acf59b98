import type { ComponentType, MouseEvent } from "react";
import type { ButtonLinkProps } from "../controls/button-link.tsx";

/** Where each of these flows starts, and where it comes back to. */
const INTEGRATIONS_PAGE = "/settings/integrations";

/** Opens a page of the web app in the browser. */
export type OpenWebFlow = (path: string) => void;

export interface WebFlowProps extends ButtonLinkProps {
  as: ComponentType<ButtonLinkProps>;
  /** Without it the link leads to its own address. */
  onOpenWeb?: OpenWebFlow;
}

/** A way into something that only the web app can do. What came of it shows at the next read. */
export function WebFlow({ as: Link, onOpenWeb, ...link }: WebFlowProps) {
  const open = (event: MouseEvent) => {
    if (!onOpenWeb) return;
    event.preventDefault();
    onOpenWeb(INTEGRATIONS_PAGE);
  };
  return <Link onClick={open} {...link} />;
}
