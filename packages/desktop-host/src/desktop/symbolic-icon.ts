import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";

/** An icon that a panel finds by name, and draws in the colour of its own symbols. */
export interface SymbolicIcon {
  name: string;
  /** The folder that the panel looks into. */
  themePath: string;
}

/** By this ending panels know that a picture's own colours say nothing. */
const ENDING = ".symbolic.png";

/** Nothing when it can't be written: a panel then takes the pixels that it is sent. */
export function writeSymbolicIcon(
  folder: string,
  program: string,
  png: Uint8Array,
): SymbolicIcon | undefined {
  const icon = {
    name: `${program.toLowerCase()}-symbolic`,
    themePath: path.join(folder, "tray"),
  };
  try {
    mkdirSync(icon.themePath, { recursive: true });
    writeFileSync(path.join(icon.themePath, icon.name + ENDING), png);
    return icon;
  } catch {
    return undefined;
  }
}
