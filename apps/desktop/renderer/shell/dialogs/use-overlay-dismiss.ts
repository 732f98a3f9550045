import { type MouseEvent, type PointerEvent, useRef } from "react";

interface OverlayHandlers {
  onPointerDown: (event: PointerEvent) => void;
  onClick: (event: MouseEvent) => void;
}

/**
 * For the backdrop of a surface that is drawn by hand: it closes when the author presses and releases beside the panel.
 * A drag that began inside, as when text is selected, leaves it open.
 */
export function useOverlayDismiss(onClose: () => void): OverlayHandlers {
  const beganBeside = useRef(false);
  return {
    onPointerDown(event) {
      beganBeside.current = event.target === event.currentTarget;
    },
    onClick(event) {
      const closes = beganBeside.current && event.target === event.currentTarget;
      beganBeside.current = false;
      if (closes) onClose();
    },
  };
}
