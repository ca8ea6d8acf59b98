import {
  ArrowLeftRight,
  Keyboard,
  LogIn,
  LogOut,
  type LucideIcon,
  PanelLeft,
  RefreshCw,
} from "lucide-react";
import { PlaceIcon, type PlaceKind } from "../marks/place-icon.tsx";

const ACTION_ICONS = {
  keyboard: Keyboard,
  sidebar: PanelLeft,
  update: RefreshCw,
  switch: ArrowLeftRight,
  "sign-in": LogIn,
  "sign-out": LogOut,
} as const satisfies Record<string, LucideIcon>;

type ActionIcon = keyof typeof ACTION_ICONS;

/** A place's glyph, or one for an action that leads nowhere. */
export type PaletteIconName = PlaceKind | ActionIcon;

export function PaletteIcon({ name, agent }: { name: PaletteIconName; agent?: string }) {
  if (!isAction(name)) return <PlaceIcon kind={name} agent={agent} />;
  const Icon = ACTION_ICONS[name];
  return <Icon size={14} />;
}

const isAction = (name: PaletteIconName): name is ActionIcon => Object.hasOwn(ACTION_ICONS, name);
