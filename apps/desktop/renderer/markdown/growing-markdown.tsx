import { useLayoutEffect, useRef } from "react";
import { MarkdownBlock } from "./markdown-block";
import { renderMarkdown, startOfLastBlocks } from "./render-markdown";

interface GrowingMarkdownProps {
  text: string;
  /** A model is still writing: a caret follows the last word. */
  isGrowing?: boolean;
  className?: string;
}

/** Markdown that goes on at its end. Of a long text, only the last blocks are read and laid out again. */
export function GrowingMarkdown({ text, ...look }: GrowingMarkdownProps) {
  const place = useRef<HTMLDivElement>(null);
  const settled = useRef({ text: "", nodes: 0 });
  useLayoutEffect(() => {
    const block = place.current;
    if (!block) return;
    if (!text.startsWith(settled.current.text)) settled.current = { text: "", nodes: 0 };
    while (block.childNodes.length > settled.current.nodes) block.lastChild?.remove();
    const append = (markdown: string) => block.insertAdjacentHTML("beforeend", renderMarkdown(markdown));

    const end = settled.current.text.length + startOfLastBlocks(text.slice(settled.current.text.length));
    append(text.slice(settled.current.text.length, end));
    settled.current = { text: text.slice(0, end), nodes: block.childNodes.length };
    append(text.slice(end));
  }, [text]);
  // The same markup each time: React leaves what stands there alone.
  return <MarkdownBlock ref={place} html="" {...look} />;
}
