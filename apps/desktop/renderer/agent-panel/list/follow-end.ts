import { type MouseEvent, useCallback, useEffect, useLayoutEffect, useRef } from "react";
import { prefersReducedMotion } from "../../kit/motion";

/** New text pulls the view along only while its end is this near. */
const NEAR_END_PX = 120;
/** Pictures and cards of a conversation that was just opened still lay themselves out for a while. */
const MAX_JUMP_FRAMES = 15;
/** What grows so soon after a press on a fold is what the reader has opened. */
const UNFOLDING_MS = 300;

/**
 * Keeps a scrolling view at the end of a conversation while that grows: a reply that is written, a card, a picture that
 * has loaded. Another `sessionId` begins at its end. Answers what the view and the box around its content take.
 */
export function useFollowEnd(sessionId: string | null) {
  const view = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  /** `distance`: from the end, when last seen. `isGliding`: on the way there. */
  const seen = useRef({ top: 0, distance: 0, isGliding: false, unfoldedAt: 0 });

  const look = useCallback(() => {
    const element = view.current;
    if (!element) return;
    const { top } = seen.current;
    seen.current.top = element.scrollTop;
    seen.current.distance = element.scrollHeight - element.scrollTop - element.clientHeight;
    // The reader has turned back, or the end is reached.
    if (element.scrollTop < top || seen.current.distance < 1) seen.current.isGliding = false;
  }, []);

  useEffect(() => {
    const observer = new ResizeObserver(() => {
      const { distance, isGliding, unfoldedAt } = seen.current;
      const wasNearEnd = distance < NEAR_END_PX || isGliding;
      look();
      if (!wasNearEnd || seen.current.distance < 1 || performance.now() - unfoldedAt < UNFOLDING_MS) return;
      seen.current.isGliding = true;
      const behavior = prefersReducedMotion() ? "instant" : "smooth";
      view.current?.scrollTo({ top: view.current.scrollHeight, behavior });
    });
    if (content.current) observer.observe(content.current);
    if (view.current) observer.observe(view.current);
    return () => observer.disconnect();
  }, [look]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another conversation begins at its end
  useLayoutEffect(() => {
    let frame = 0;
    let frames = 0;
    let height = -1;
    const jump = () => {
      const element = view.current;
      if (!element) return;
      element.scrollTo({ top: element.scrollHeight, behavior: "instant" });
      Object.assign(seen.current, { top: element.scrollTop, distance: 0, isGliding: false });
      if (element.scrollHeight === height || frames === MAX_JUMP_FRAMES) return;
      height = element.scrollHeight;
      frames += 1;
      frame = requestAnimationFrame(jump);
    };
    jump();
    return () => cancelAnimationFrame(frame);
  }, [sessionId]);

  const onClickCapture = useCallback((event: MouseEvent) => {
    if ((event.target as Element).closest("[aria-expanded]")) seen.current.unfoldedAt = performance.now();
  }, []);
  return { view, content, onScroll: look, onClickCapture };
}
