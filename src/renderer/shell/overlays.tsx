import { createContext, type ReactNode, useContext, useMemo, useState } from "react";

/** In "new-tab" whatever is picked opens in a new tab. */
export type PaletteMode = "go" | "new-tab";

export interface Overlays {
  /** Undefined while the palette is closed. */
  palette: PaletteMode | undefined;
  openPalette: (mode?: PaletteMode) => void;
  closePalette: () => void;
  /** Whether the sheet of shortcuts is open. It lies over the palette. */
  shortcuts: boolean;
  setShortcuts: (open: boolean) => void;
}

const OverlayContext = createContext<Overlays | null>(null);

export function OverlayProvider({ children }: { children: ReactNode }) {
  const [palette, setPalette] = useState<PaletteMode>();
  const [shortcuts, setShortcuts] = useState(false);
  const overlays = useMemo(
    () => ({
      palette,
      openPalette: (mode: PaletteMode = "go") => {
        setShortcuts(false);
        setPalette(mode);
      },
      closePalette: () => setPalette(undefined),
      shortcuts,
      setShortcuts,
    }),
    [palette, shortcuts],
  );
  return <OverlayContext value={overlays}>{children}</OverlayContext>;
}

/** Opens and closes the layers that lie over the whole window. */
export function useOverlays(): Overlays {
  const overlays = useContext(OverlayContext);
  if (!overlays) throw new Error("useOverlays must be used inside <OverlayProvider>.");
  return overlays;
}
