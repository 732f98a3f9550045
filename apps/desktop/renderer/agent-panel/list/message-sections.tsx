/*
 * Draws the groups of a conversation in sections of fixed length, so that a long one need not be
 * drawn whole. The two sections at the end are drawn at once, an earlier one when it comes near
 * the view. Sections are memoised: an unchanged slice stays the same array, and places in the
 * whole list are turned into places within the section. Inside a section the type of each group
 * decides which view it gets.
 */
import { Fragment, memo, useEffect, useRef, useState } from "react";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { AgentMessageItem } from "../message/message-item";
import { sameItems } from "../settled-messages";
import { BatchGroup } from "./batch-group";
import { BatchReportCard } from "./batch-report";
import { ChildExecutionGroup } from "./child-group";
import { type ConversationFacts, resolvedCallsOf } from "./conversation-facts";
import { hasLivePlaceholder, type MessageGroup, messagesOf } from "./group-messages";
import styles from "./message-sections.module.css";

/** A long conversation is drawn in parts: those near the view, and what was drawn once stays. */
const SECTION_LENGTH = 20;
/** So far beyond the view a section is drawn in advance. */
const AHEAD = "1200px 0px";

interface MessageSectionsProps {
  groups: readonly MessageGroup[];
  facts: ConversationFacts;
  loading: boolean;
  /** The place of the first message that offers to cut the conversation off. */
  truncatableFrom: number;
  onTruncateFrom: (messageId: string) => void;
  /** A line stands below this message. */
  summarizedThrough: string | undefined;
}

export function MessageSections({ groups, truncatableFrom, ...rest }: MessageSectionsProps) {
  const sections = useSections(groups);
  // The first child group that is still being written, or -1 if there is none.
  const foremost = groups.findIndex((group) => group.type === "child-group" && hasLivePlaceholder(group.messages));
  // With 45 groups the sections start at 0, 20 and 40. A truncatableFrom of 25 becomes 20, 5 and
  // 0: nothing in the first section offers the cut, the second does from its place 5 on, the third
  // throughout. A foremost of 23 becomes -1, 3 and -1.
  return sections.map((section, at) => {
    const start = at * SECTION_LENGTH;
    return (
      <Section
        // biome-ignore lint/suspicious/noArrayIndexKey: what is added comes behind the others
        key={at}
        {...rest}
        groups={section}
        start={start}
        isAtEnd={at >= sections.length - 2}
        isLast={at === sections.length - 1}
        // Counted within the section, so that a change elsewhere draws nothing here.
        foremost={section[foremost - start] ? foremost - start : -1}
        truncatableFrom={Math.min(Math.max(truncatableFrom - start, 0), section.length)}
      />
    );
  });
}

function useSections(groups: readonly MessageGroup[]): readonly (readonly MessageGroup[])[] {
  const last = useRef<readonly (readonly MessageGroup[])[]>([]);
  // Rounding up gives the rest a section of its own, so 45 groups make three, and none make none.
  // An old slice is handed back if its groups are the same objects, which rests on regroupMessages
  // keeping those that did not change.
  last.current = Array.from({ length: Math.ceil(groups.length / SECTION_LENGTH) }, (_, at) => {
    const section = groups.slice(at * SECTION_LENGTH, (at + 1) * SECTION_LENGTH);
    const before = last.current[at];
    return before && sameItems(section, before) ? before : section;
  });
  return last.current;
}

interface SectionProps extends MessageSectionsProps {
  start: number;
  isAtEnd: boolean;
  isLast: boolean;
  foremost: number;
}

/**
 * Memo compares the props one by one, so a prop that is a new object on every render would undo
 * the sections' whole purpose.
 */
const Section = memo(function Section({ groups, start, isAtEnd, isLast, foremost, ...rest }: SectionProps) {
  // isAtEnd counts only when the section is mounted. One that is later pushed away from the end by
  // new messages stays drawn.
  const [isDrawn, setDrawn] = useState(isAtEnd);
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isDrawn || !place.current) return;
    // The scrolling view must be the root, since the margin that draws sections in advance is
    // measured from its edges. Once the section is drawn, the cleanup ends the watching for good.
    const observer = new IntersectionObserver((seen) => seen.some((one) => one.isIntersecting) && setDrawn(true), {
      root: place.current.closest("[role=log]"),
      rootMargin: AHEAD,
    });
    observer.observe(place.current);
    return () => observer.disconnect();
  }, [isDrawn]);

  // The empty box is what the observer watches, and it holds the section's place until then.
  if (!isDrawn) return <div ref={place} className={styles.undrawn} />;
  // The key is made from the place in the whole list, not in the section. The summary line goes
  // below the group that contains the marked message, even if more messages of that group follow
  // it.
  return groups.map((group, at) => (
    <Fragment key={identityOf(group, start + at)}>
      <Entry
        {...rest}
        group={group}
        isLast={isLast && at === groups.length - 1}
        isForemost={at === foremost}
        canTruncate={at >= rest.truncatableFrom}
      />
      {messagesOf(group).some(({ id }) => id === rest.summarizedThrough) && <SummaryLine />}
    </Fragment>
  ));
});

function SummaryLine() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return <p className={styles.summarized}>{t("agent.summarizedAbove")}</p>;
}

/** What the author has opened stays open for as long as this is the same. */
function identityOf(group: MessageGroup, at: number): string {
  // A message keeps its own id. The groups need their place too, because other messages can part
  // one batch into several groups, and one child agent can speak in several rows: the batch or
  // role alone would give the same key twice.
  if (group.type === "single") return group.message.id;
  return group.type === "batch" ? `batch-${group.batchId}-${at}` : `child-${at}-${group.source}-${group.role}`;
}

interface EntryProps extends Pick<MessageSectionsProps, "facts" | "loading" | "onTruncateFrom"> {
  group: MessageGroup;
  isLast: boolean;
  isForemost: boolean;
  canTruncate: boolean;
}

function Entry({ group, isLast, isForemost, canTruncate, facts, loading, onTruncateFrom }: EntryProps) {
  const { resolvedToolCallIds, reports, messages } = facts;
  if (group.type === "batch") {
    return (
      <BatchGroup
        batchId={group.batchId}
        messages={group.messages}
        isLastOverall={isLast}
        agentLoading={loading}
        resolvedToolCallIds={resolvedToolCallIds}
      />
    );
  }
  if (group.type === "child-group") {
    return (
      <ChildExecutionGroup
        source={group.source}
        role={group.role}
        depth={group.depth}
        messages={group.messages}
        isLatestGroup={isLast}
        resolvedToolCallIds={resolvedToolCallIds}
        isForemost={isForemost}
      />
    );
  }
  const { message } = group;
  // The map holds only the last report of each batch, so an earlier report of the same batch is
  // drawn as a plain message without the card.
  const batchId = reports.get(message.batchId ?? "") === message.id ? message.batchId : undefined;
  // The closing report never offers the cut. The item gets only the answered calls of its own
  // message, as a set that stays the same object until another of them has a result, so results
  // elsewhere do not change this prop.
  return (
    <>
      <AgentMessageItem
        message={message}
        isLatest={isLast}
        canTruncateFrom={canTruncate && !batchId}
        onTruncateFrom={onTruncateFrom}
        resolvedToolCallIds={resolvedCallsOf(message, resolvedToolCallIds)}
      />
      {batchId && <BatchReportCard batchId={batchId} messages={messages} />}
    </>
  );
}
