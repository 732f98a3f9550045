import { useLayoutEffect, useRef } from "react";
import type { ReasoningSegment } from "../../agent-panel/records";
import type { Lookup } from "../../locales/translate";
import { phaseLabel } from "./node-catalog";
import styles from "./node-details.module.css";

export interface ReasoningGroupView {
  phase: string | null;
  texts: string[];
  /** Length of all texts. */
  chars: number;
}

/** Neighbours of one phase; a phase that comes back later is another group. */
export function groupReasoningByPhase(reasoning: readonly ReasoningSegment[]): ReasoningGroupView[] {
  const groups: ReasoningGroupView[] = [];
  for (const { phase = null, text } of reasoning) {
    const last = groups.at(-1);
    if (last && last.phase === phase) {
      last.texts.push(text);
      last.chars += text.length;
    } else {
      groups.push({ phase, texts: [text], chars: text.length });
    }
  }
  return groups;
}

interface ReasoningGroupProps {
  group: ReasoningGroupView;
  /** The node is thinking this now: the end stays in sight. */
  live: boolean;
  t: Lookup;
}

export function ReasoningGroup({ group, live, t }: ReasoningGroupProps) {
  const box = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the group says when its text has grown
  useLayoutEffect(() => {
    if (live && box.current) box.current.scrollTop = box.current.scrollHeight;
  }, [live, group]);

  const label = phaseLabel(group.phase, t);
  return (
    <section className={styles.reasoning} data-phase={group.phase ?? "other"} data-live={live || undefined}>
      <header>
        {label}
        <span>{t(live ? "chain.phase.live" : "chain.phase.doneReview")}</span>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, so the keyboard has to reach it */}
      <div ref={box} tabIndex={0}>
        {group.texts.map((text, at) => (
          // Each piece has a text of its own, so that only the growing one is replaced.
          // biome-ignore lint/suspicious/noArrayIndexKey: pieces are only added at the end
          <span key={at}>{text}</span>
        ))}
      </div>
    </section>
  );
}
