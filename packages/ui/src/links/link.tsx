import {
  type ComponentProps,
  type ComponentType,
  createContext,
  type ReactNode,
  useContext,
} from "react";
import { Tooltips } from "../controls/tooltips.tsx";

export type LinkProps = ComponentProps<"a"> & { href: string };

function PlainLink(props: LinkProps) {
  return <a {...props} />;
}

const UiContext = createContext<ComponentType<LinkProps>>(PlainLink);

/** Lets the host decide what following a link means, and draws the tooltips. Stands near the root. */
export function UiProvider({
  link = PlainLink,
  children,
}: {
  link?: ComponentType<LinkProps>;
  children: ReactNode;
}) {
  return (
    <UiContext value={link}>
      {children}
      <Tooltips />
    </UiContext>
  );
}

/** Every link inside the app. */
export function UiLink(props: LinkProps) {
  const Link = useContext(UiContext);
  return <Link {...props} />;
}
