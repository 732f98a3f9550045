import { useLayoutEffect, useRef } from "react";
import { useFold } from "../../kit/fold";
import { Icon } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import { Collapsible } from "../cards/collapsible";
import styles from "./reasoning-fold.module.css";
import { useSmoothReveal } from "./use-smooth-reveal";

interface ReasoningFoldProps {
  reasoning: string;
  streaming: boolean;
  /** The author wants to see all at once. */
  revealed: boolean;
  t: Lookup;
}

/** The view follows new text while its end is so near. */
const FOLLOW_WITHIN_PX = 40;

/** What the model thought: open while it thinks, until the author decides otherwise. */
export function ReasoningFold({ reasoning, streaming, revealed, t }: ReasoningFoldProps) {
  const { open, onToggle } = useFold(streaming);
  const shown = useSmoothReveal(reasoning, { active: streaming, revealed });
  const header = (
    <>
      <Icon name="psychology" small />
      <span>{t("agent.reasoningSummary", { count: reasoning.length })}</span>
      {streaming && <i className={styles.shimmer} />}
    </>
  );
  return (
    <Collapsible header={header} open={open} onToggle={onToggle} className={styles.fold}>
      <FollowedText text={reasoning.slice(0, shown)} isGrowing={streaming} />
    </Collapsible>
  );
}

function FollowedText({ text, isGrowing }: { text: string; isGrowing: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  const isFollowing = useRef(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new piece scrolls
  useLayoutEffect(() => {
    if (box.current && isGrowing && isFollowing.current) box.current.scrollTop = box.current.scrollHeight;
  }, [text, isGrowing]);
  return (
    <div
      ref={box}
      className={styles.text}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        isFollowing.current = scrollHeight - scrollTop - clientHeight <= FOLLOW_WITHIN_PX;
      }}
    >
      {text}
    </div>
  );
}
