import { isTextField } from "@quillmere/ui/keyboard/typing.ts";
import { useEffect } from "react";
import { hrefFor } from "../../shared/routes.ts";
import { keyOf } from "./navigation.ts";
import type { WindowPlaces } from "./window-places.ts";

/**
 * Keys, the menu and links from outside lead to another place while somebody writes. Fields that save
 * when they are left hear of it here: a field that goes with its screen gets no blur.
 */
export function useLeftField(places: WindowPlaces): void {
  useEffect(() => {
    const placeNow = () => keyOf(hrefFor(places.view().route));
    let shown = placeNow();
    return places.subscribe(() => {
      const place = placeNow();
      if (place === shown) return;
      shown = place;
      const field = document.activeElement;
      if (isTextField(field)) field.blur();
    });
  }, [places]);
}
