import { type RefObject, useEffect, useRef, useState } from "react";
import { useAppStore } from "../../store/use-app-store";
import type { Point } from "../grid-geometry";

/** Where a click wants the popover. With a scene, the click waits until that one is shown. */
export interface ClickAnchor extends Point {
  sceneId: string | undefined;
}

/** What the clicks beside the popover have left behind. */
export interface SceneClicks {
  anchor?: ClickAnchor;
  /** The card, chip or link that was clicked last. */
  opener?: HTMLElement;
  /** The half of the page in which the author is at work. */
  region: "causal" | "workbench";
}

/**
 * Hears every click of the page before what was clicked does, so that the place is known when a card selects its scene.
 * A click beside all scenes closes the popover. `count` tells how many clicks have named a place.
 */
export function useSceneClicks(popover: RefObject<HTMLElement | null>) {
  const clicks = useRef<SceneClicks>({ region: "causal" });
  const [count, setCount] = useState(0);
  // The lists of selects and the question before a deletion lie elsewhere in the document; only React knows whose they are.
  const beganInside = useRef(false);

  useEffect(() => {
    const hearBeginning = () => {
      beganInside.current = false;
    };
    const hearClick = (event: MouseEvent) => {
      const isInside = beganInside.current;
      beganInside.current = false;
      const { target } = event;
      if (!(target instanceof Element) || isInside || popover.current?.contains(target)) return;
      const known = clicks.current;
      const opener = target.closest<HTMLElement>("[data-node-id]") ?? undefined;
      if (opener) known.opener = opener;
      const region = target.closest<HTMLElement>("[data-skeleton]")?.dataset.skeleton;
      if (region === "causal" || region === "workbench") known.region = region;
      const place = resolveClickAnchor(event.clientX, event.clientY, opener ?? target);
      if (place) {
        const anchor = { ...place, sceneId: opener?.dataset.nodeId };
        known.anchor = anchor;
        // By then a button or menu may have selected a scene, which takes the place.
        setTimeout(() => {
          const isForNone = anchor.sceneId === undefined && useAppStore.getState().selectedNodeId === null;
          if (isForNone && known.anchor === anchor) known.anchor = undefined;
          setCount((clicked) => clicked + 1);
        });
      }
      const { selectedNodeId, setSelectedNodeId } = useAppStore.getState();
      if (!opener && selectedNodeId !== null) setSelectedNodeId(null);
    };
    document.addEventListener("pointerdown", hearBeginning, true);
    document.addEventListener("keydown", hearBeginning, true);
    document.addEventListener("click", hearClick, true);
    return () => {
      document.removeEventListener("pointerdown", hearBeginning, true);
      document.removeEventListener("keydown", hearBeginning, true);
      document.removeEventListener("click", hearClick, true);
    };
  }, [popover]);

  const claim = () => {
    beganInside.current = true;
  };
  return { clicks: clicks.current, count, claimProps: { onPointerDownCapture: claim, onKeyDownCapture: claim } };
}

/** The pointer; for a click of the keyboard, which has none, the middle of what was clicked. */
export function resolveClickAnchor(x: number, y: number, clicked: Element): Point | undefined {
  if (x !== 0 || y !== 0) return { x, y };
  const { left, top, width, height } = clicked.getBoundingClientRect();
  return width > 0 && height > 0 ? { x: left + width / 2, y: top + height / 2 } : undefined;
}
