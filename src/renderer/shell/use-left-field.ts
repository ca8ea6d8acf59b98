import { isTextField } from "@quillmere/ui/keyboard/typing.ts";
import { useEffect } from "react";
import type { WindowPlaces } from "./window-places.ts";

/**
 * Keys, the menu and links from outside lead to another place while somebody writes. Fields that save
 * when they are left hear of it here: a field that goes with its screen gets no blur. One in a dialog stays.
 */
export function useLeftField(places: WindowPlaces): void {
  useEffect(() => {
    let shown = places.place();
    return places.subscribe(() => {
      const place = places.place();
      if (place === shown) return;
      shown = place;
      const field = document.activeElement;
      if (isTextField(field) && !field.closest("[aria-modal]")) field.blur();
    });
  }, [places]);
}
