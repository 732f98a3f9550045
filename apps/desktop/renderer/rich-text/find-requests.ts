import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import type { FindMode } from "../store/panels/editor-command";
import { useAppStore } from "../store/use-app-store";
import type { FindWish } from "./find-replace-bar";

/** What the key opens together with Control; Caps Lock makes its letter a capital. */
export const findModeOf = ({ key, shiftKey }: Pick<KeyboardEvent, "key" | "shiftKey">): FindMode | undefined =>
  shiftKey ? undefined : ({ f: "find", h: "replace" } as const)[key.toLowerCase() as "f" | "h"];

/** The editors with a find bar, by when each last had the keyboard. */
const editors = new Map<object, number>();
let focusCount = 0;

/**
 * Answers the window's menu, which asks for a find bar and does not say whose: the editor that last had the keyboard opens
 * its own, or else the first that is shown. One bar a request, so a file opened later begins without.
 */
export function useFindRequest(
  element: RefObject<HTMLElement | null>,
  isAble: boolean,
  open: (wish: FindWish) => void,
) {
  const request = useAppStore((state) => state.findRequest);
  const latestOpen = useRef(open);
  useLayoutEffect(() => {
    latestOpen.current = open;
  });

  useEffect(() => {
    const place = element.current;
    if (!isAble || !place) return;
    editors.set(place, 0);
    const noteFocus = () => editors.set(place, ++focusCount);
    if (place.contains(document.activeElement)) noteFocus();
    place.addEventListener("focusin", noteFocus);
    return () => {
      editors.delete(place);
      place.removeEventListener("focusin", noteFocus);
    };
  }, [element, isAble]);

  useEffect(() => {
    const place = element.current;
    if (!isAble || !place || !request || place !== lastUsed()) return;
    const mode = useAppStore.getState().takeFindRequest();
    if (mode) latestOpen.current({ mode });
  }, [element, isAble, request]);
}

const lastUsed = () => [...editors].reduce((last, editor) => (editor[1] > last[1] ? editor : last), [{}, -1])[0];
