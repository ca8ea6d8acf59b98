/** As in a browser, what is held back behind a layer hears no press. The page of a test would let it through. */
const PRESSES = ["pointerdown", "mousedown", "click", "contextmenu"];

for (const press of PRESSES) {
  window.addEventListener(
    press,
    (event) => {
      const isHeld = event.target instanceof Element && event.target.closest("[inert]");
      if (isHeld) event.stopImmediatePropagation();
    },
    { capture: true },
  );
}
