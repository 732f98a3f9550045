import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { GrowingMarkdown } from "../../markdown/growing-markdown";
import styles from "./message.module.css";
import { useSmoothReveal } from "./use-smooth-reveal";

const HEAD_MS = 250;

interface LiveTextProps {
  /** As far as it has come. */
  text: string;
  /** The author wants to see all at once. */
  revealed: boolean;
  /** A model still writes it. */
  isStreaming: boolean;
}

/**
 * A text that is being written: its head as Markdown, read four times a second, and behind the last word what has come
 * since, at every frame.
 */
export function LiveText({ text, revealed, isStreaming }: LiveTextProps) {
  const shown = useSmoothReveal(text, { active: true, revealed });
  const snapshot = useSnapshot(text.slice(0, shown));
  const head = (revealed ? text : snapshot).trimEnd();
  const tail = text.slice(head.length, shown);

  const place = useRef<HTMLDivElement>(null);
  const end = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new head has another end
  useLayoutEffect(() => {
    const block = place.current?.firstElementChild;
    if (!block) return;
    const element = document.createElement("span");
    element.className = styles.tail ?? "";
    lastLineOf(block).append(element);
    end.current = element;
    return () => element.remove();
  }, [head]);
  useLayoutEffect(() => {
    if (end.current) end.current.textContent = tail;
  });

  return (
    <div ref={place} hidden={!text}>
      <GrowingMarkdown text={head} isGrowing={isStreaming} />
    </div>
  );
}

/** The text as it was at the last of an even row of moments, beginning now. */
function useSnapshot(text: string): string {
  const [snapshot, setSnapshot] = useState(text);
  const latest = useRef(text);
  latest.current = text;
  useEffect(() => {
    const timer = setInterval(() => setSnapshot(latest.current), HEAD_MS);
    return () => clearInterval(timer);
  }, []);
  return snapshot;
}

/** The innermost block at the end of the text: new words go on there, not below it. */
function lastLineOf(block: Element): Element {
  const last = block.lastElementChild;
  return last && /^(P|H\d|UL|OL|LI|BLOCKQUOTE|PRE)$/.test(last.tagName) ? lastLineOf(last) : block;
}
