import type { MouseEvent, Ref } from "react";
import { desktop } from "../desktop";
import { classNames } from "../kit/class-names";
import styles from "./markdown-block.module.css";

interface MarkdownBlockProps {
  /** From `renderMarkdown` or `sanitizeHtml`, which alone make it safe. */
  html: string;
  /** A model is still writing: a caret follows the last word. */
  isGrowing?: boolean;
  className?: string;
  ref?: Ref<HTMLDivElement>;
}

/** Text that came as Markdown, in the author's reading font. */
export function MarkdownBlock({ html, isGrowing, className, ref }: MarkdownBlockProps) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the links inside are what can be pressed
    // biome-ignore lint/a11y/useKeyWithClickEvents: Enter on a link is a click too
    <div
      ref={ref}
      className={classNames(styles.text, className)}
      data-growing={isGrowing || undefined}
      onClick={followLink}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised, see `html`
      dangerouslySetInnerHTML={{ __html: html }}
    />
  );
}

/** Links with https open in the author's browser. Others lead nowhere, least of all out of this page. */
function followLink(event: MouseEvent<HTMLElement>): void {
  const link = (event.target as Element).closest("a");
  if (!link) return;
  event.preventDefault();
  if (link.protocol === "https:") desktop.openExternal(link.href);
}
