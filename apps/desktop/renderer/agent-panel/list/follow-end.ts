import { useCallback, useEffect, useLayoutEffect, useRef } from "react";
import { prefersReducedMotion } from "../../kit/motion";

/** New text pulls the view along only while its end is this near. */
const NEAR_END_PX = 120;
/** Pictures and cards of a conversation that was just opened still lay themselves out for a while. */
const MAX_JUMP_FRAMES = 15;

/**
 * Keeps a scrolling view at its newest content. `growth` changes whenever there is more to see, `sessionId` when another
 * conversation is shown. Answers what the view and the box around its content take.
 */
export function useFollowEnd(growth: string, sessionId: string | null) {
  const view = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const seen = useRef({ top: 0, distance: 0, isGliding: false });

  const look = useCallback(() => {
    const element = view.current;
    if (!element) return;
    const { top } = seen.current;
    seen.current.top = element.scrollTop;
    seen.current.distance = element.scrollHeight - element.scrollTop - element.clientHeight;
    // The reader has turned back, or the end is reached.
    if (element.scrollTop < top || seen.current.distance < 1) seen.current.isGliding = false;
  }, []);

  // A fold that the reader opens makes the content longer too, and must not carry them away.
  useEffect(() => {
    const observer = new ResizeObserver(() => {
      look();
      // What grows on the way to the end moves the end.
      if (seen.current.isGliding) glideToEnd(view.current);
    });
    if (content.current) observer.observe(content.current);
    if (view.current) observer.observe(view.current);
    return () => observer.disconnect();
  }, [look]);

  // Before the observer hears of it: what counts is how near the end was until now.
  // biome-ignore lint/correctness/useExhaustiveDependencies: growth says when
  useLayoutEffect(() => {
    const element = view.current;
    if (!element || !(seen.current.distance < NEAR_END_PX || seen.current.isGliding)) return;
    seen.current.isGliding = true;
    glideToEnd(element);
  }, [growth]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another conversation begins at its end
  useLayoutEffect(() => {
    let frame = 0;
    let frames = 0;
    let height = -1;
    const jump = () => {
      const element = view.current;
      if (!element) return;
      element.scrollTo({ top: element.scrollHeight, behavior: "instant" });
      seen.current = { top: element.scrollTop, distance: 0, isGliding: false };
      if (element.scrollHeight === height || frames === MAX_JUMP_FRAMES) return;
      height = element.scrollHeight;
      frames += 1;
      frame = requestAnimationFrame(jump);
    };
    jump();
    return () => cancelAnimationFrame(frame);
  }, [sessionId]);

  return { view, content, onScroll: look };
}

const glideToEnd = (element: HTMLElement | null): void =>
  element?.scrollTo({ top: element.scrollHeight, behavior: prefersReducedMotion() ? "instant" : "smooth" });
