import { type MouseEvent, type PointerEvent as Move, useRef } from "react";

/** A hand that only presses moves the pointer by less, in pixels. */
const AIMED_PX = 4;

/**
 * For a button with consequences that can come in where another one stood: a mouse at rest does not
 * press it, for whoever presses has not read it yet. Keys and fingers always do. The button of
 * another question is another element, by its key.
 */
export function useAimedPress(onPress: () => void) {
  const movedPx = useRef(0);
  return {
    onPointerMove: ({ movementX, movementY }: Move) => {
      movedPx.current += Math.hypot(movementX, movementY);
    },
    onPointerLeave: () => {
      movedPx.current = 0;
    },
    onClick: ({ nativeEvent }: MouseEvent) => {
      if (!isByMouse(nativeEvent) || movedPx.current >= AIMED_PX) onPress();
    },
  };
}

const isByMouse = (press: Event) => press instanceof PointerEvent && press.pointerType === "mouse";
