import {
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  type WheelEvent,
} from "react";
import { isTyping, prefersReducedMotion } from "../../kit/motion";

/** New text pulls the view along only while its end is this near. */
const NEAR_END_PX = 120;
/** Pictures and cards of a conversation that was just opened still lay themselves out for a while. */
const MAX_JUMP_FRAMES = 15;
/** What grows so soon after a press on a fold is what the reader has opened. */
const UNFOLDING_MS = 300;
/** For so long after a wheel, a finger or a key has turned the view back, nothing else moves it. */
const TURNING_BACK_MS = 1000;
/** Nothing tells how long the scroll bar is held. */
const DRAGGING_MS = 10_000;
const BACKWARD_KEYS = ["ArrowUp", "PageUp", "Home"];

/**
 * Keeps a scrolling view at the end of a conversation while that grows: a reply that is written, a card, a picture that
 * has loaded. Another `sessionId` begins at its end. Answers what the view and the box around its content take.
 */
export function useFollowEnd(sessionId: string | null) {
  const view = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  /** `distance`: from the end, when last seen. `isGliding`: on the way there. */
  const seen = useRef({ top: 0, height: 0, room: 0, distance: 0, isGliding: false, unfoldedAt: 0, heldUntil: 0 });

  const look = useCallback(() => {
    const element = view.current;
    if (!element) return;
    const { top, heldUntil } = seen.current;
    const { scrollTop, scrollHeight, clientHeight } = element;
    const distance = scrollHeight - scrollTop - clientHeight;
    Object.assign(seen.current, { top: scrollTop, height: scrollHeight, room: clientHeight, distance });
    const hasTurnedBack = scrollTop < top && performance.now() < heldUntil;
    if (hasTurnedBack || distance < 1) seen.current.isGliding = false;
  }, []);
  const onScroll = useCallback(() => {
    const { height, room, heldUntil } = seen.current;
    const isAsBefore = view.current?.scrollHeight === height && view.current.clientHeight === room;
    // Where something has changed its size, the browser moves the view too. The observer looks then, and knows how near the
    // end was before.
    if (isAsBefore || performance.now() < heldUntil) look();
    if (seen.current.distance < 1) seen.current.heldUntil = 0;
  }, [look]);

  useEffect(() => {
    const observer = new ResizeObserver(() => {
      const { distance, isGliding, unfoldedAt, heldUntil } = seen.current;
      const wasNearEnd = distance < NEAR_END_PX || isGliding;
      look();
      const now = performance.now();
      if (!wasNearEnd || seen.current.distance < 1 || now - unfoldedAt < UNFOLDING_MS || now < heldUntil) return;
      seen.current.isGliding = true;
      const behavior = prefersReducedMotion() || isTyping() ? "instant" : "smooth";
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
  const hold = (duration: number) => {
    seen.current.heldUntil = performance.now() + duration;
  };
  const hands = {
    onWheel: ({ deltaY }: WheelEvent) => deltaY < 0 && hold(TURNING_BACK_MS),
    onTouchMove: () => hold(TURNING_BACK_MS),
    onKeyDown: ({ key }: KeyboardEvent) => BACKWARD_KEYS.includes(key) && hold(TURNING_BACK_MS),
    onPointerDown: ({ target, currentTarget }: PointerEvent) => target === currentTarget && hold(DRAGGING_MS),
  };
  return { view, content, onScroll, onClickCapture, ...hands };
}
