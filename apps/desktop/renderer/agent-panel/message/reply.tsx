/*
 * Draws one reply from its header down to the tool calls still open. `Reply` splits a child's tag
 * from the content and shows either a directive card or text. `ReplyText` has three ways for text:
 * smoothed while it streams, typed for a moment when it came whole, and settled Markdown
 * otherwise. Whether the reply ever streamed, when it was first shown and whether the author asked
 * for all of it are kept in hooks, so a message must stay in the same mounted component while it
 * goes from streaming to settled.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { Dots } from "../../kit/dots";
import { Icon } from "../../kit/icon";
import { toldText } from "../../locales/told-text";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { MarkdownBlock } from "../../markdown/markdown-block";
import { renderMarkdown } from "../../markdown/render-markdown";
import { isProjectRunActive } from "../../store/agent/run-records";
import { useAppStore } from "../../store/use-app-store";
import { ChainDirectiveCard } from "../cards/chain-directive";
import { parseChainDirectiveJson } from "../cards/chain-directive-json";
import { parseChildTag } from "../events/child-tag";
import { modelDisplayName } from "../labels/model-label";
import { toolIcon, toolLabel } from "../labels/tool-label";
import type { AgentMessage } from "../records";
import { useAgyBridgeLaneActive } from "./bridge-lane";
import { ChildBadge } from "./child-badge";
import { childWords } from "./child-words";
import { LiveText } from "./live-text";
import styles from "./message.module.css";
import type { AgentMessageItemProps } from "./message-item";
import { ReasoningFold } from "./reasoning-fold";
import { StalledLine } from "./stalled-line";
import { TruncateFromHereButton } from "./truncate-button";
import { useTypewriter } from "./use-typewriter";

/** A reply that comes whole is typed for so long at most. */
const TYPING_MS = 500;

/** What the leader or a child agent says. */
export function Reply({
  message,
  isLatest,
  canTruncateFrom,
  onTruncateFrom,
  resolvedToolCallIds,
}: AgentMessageItemProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { content, reasoning, streaming: isStreaming = false, stalled, streamingToolName, toolCalls = [] } = message;
  const child = useMemo(() => parseChildTag(content), [content]);
  // A child's JSON gives an empty text as long as it streams, and that is what keeps the dots
  // below on screen until the answer is complete.
  const text = useMemo(
    () => (child ? childWords(child.rest, isStreaming, t) : content),
    [child, content, isStreaming, t],
  );
  // Tried only on a child's words, without their tag. The leader's reply is shown as text even if
  // it holds the same JSON.
  const directive = useMemo(() => (child ? parseChainDirectiveJson(child.rest) : undefined), [child]);
  const isRevealed = useRevealRequest(isStreaming);
  // A call counts as pending until its id is in the set, and without a set every call does. With
  // calls a and b and only a resolved, one badge remains, for b.
  const pendingCalls = toolCalls.filter(({ id }) => !resolvedToolCallIds?.has(id));
  // A call that was out when the program ended never gets an answer.
  const areAbandoned = useAppStore((state) => message.settledHistory === true && !isProjectRunActive(state));
  return (
    <article className={styles.message}>
      <div className={styles.from}>
        {child ? <ChildBadge {...child} agentKey="agent.subAgent" t={t} /> : <b>{t("agent.leader")}</b>}
        <ModelBadge message={message} t={t} />
        {canTruncateFrom && onTruncateFrom && (
          <TruncateFromHereButton t={t} onClick={() => onTruncateFrom(message.id)} />
        )}
      </div>
      {reasoning && <ReasoningFold reasoning={reasoning} streaming={isStreaming} revealed={isRevealed} t={t} />}
      {directive ? (
        <ChainDirectiveCard payload={directive} />
      ) : (
        <ReplyText message={message} text={text} isLatest={isLatest} isRevealed={isRevealed} t={t} />
      )}
      {isStreaming && !text && <Dots label={t("agent.generating")} />}
      {isStreaming && stalled && <StalledLine t={t} />}
      {isStreaming && streamingToolName && <ToolInPreparation toolId={streamingToolName} isChild={!!child} t={t} />}
      {pendingCalls.length > 0 && (
        <div className={styles.calls}>
          {pendingCalls.map(({ id, name }) => (
            <Badge key={id} icon={toolIcon(name)}>
              {toolLabel(name, t)}
              {areAbandoned && ` · ${t("agent.chainInterrupted")}`}
            </Badge>
          ))}
        </div>
      )}
    </article>
  );
}

/** Whether the author has asked, since this reply began, to see it whole at once. */
function useRevealRequest(isStreaming: boolean): boolean {
  const [isRevealed, setRevealed] = useState(false);
  useEffect(() => {
    // Listens only while the reply grows, so a request made for a later reply leaves settled ones
    // alone.
    if (!isStreaming) return;
    // The store calls this on every change of its state. Comparing with the state before picks out
    // the requests, and the number itself doesn't matter.
    const stop = useAppStore.subscribe(({ streamRevealTick }, before) => {
      if (streamRevealTick !== before.streamRevealTick) setRevealed(true);
    });
    return () => {
      stop();
      // Should the same message stream again, it starts unrevealed.
      setRevealed(false);
    };
  }, [isStreaming]);
  return isRevealed;
}

interface ReplyTextProps {
  message: AgentMessage;
  text: string;
  isLatest: boolean;
  isRevealed: boolean;
  t: Lookup;
}

function ReplyText({ message, text: written, isLatest, isRevealed, t }: ReplyTextProps) {
  const { streaming: isStreaming = false, kind, settledHistory, role } = message;
  // `toldText` is asked only once the text is whole; where it has no wording, the reply's own
  // stands.
  const text = isStreaming ? written : (toldText(written, t, "answer.") ?? written);
  // Only the latest assistant message may be typed, and neither one that was broken off nor one
  // from settled history.
  const typing = useTyping(text, {
    isWanted: role === "assistant" && isLatest && kind !== "aborted_partial" && !settledHistory,
    isStreaming,
  });
  if (isStreaming) return <LiveText text={text} revealed={isRevealed} isStreaming />;
  if (!typing) return <SettledText text={text} />;
  // `revealed` is set because the typewriter already sets the pace; smoothing its output again
  // would make the text lag behind.
  return (
    <>
      <LiveText text={typing.displayedText} revealed isStreaming={false} />
      <Button small quiet className={styles.skip} onClick={typing.skip}>
        {t("agent.skipAnimation")}
      </Button>
    </>
  );
}

function SettledText({ text }: { text: string }) {
  const html = useMemo(() => renderMarkdown(text), [text]);
  // No HTML, no block: a reply that consists of tool calls alone leaves no empty box.
  return html ? <MarkdownBlock html={html} /> : null;
}

/** A reply that came whole is typed for a moment, once. One that was seen growing never is. */
function useTyping(text: string, { isWanted, isStreaming }: { isWanted: boolean; isStreaming: boolean }) {
  // `Date.now` is handed over uncalled, so React runs it once, on mounting, and the time stays
  // fixed across renders.
  const [firstShownAt] = useState(Date.now);
  const wasStreamed = useRef(isStreaming);
  // Once true it stays true. When streaming ends, `isStreaming` turns false but this does not, so
  // text the author has watched growing isn't typed again. A ref serves here because the value is
  // needed in this same render.
  wasStreamed.current ||= isStreaming;
  // Checked anew at each render. A reply first shown at 1000 may be typed in a render at 1499; at
  // 1500 the difference is no longer below 500, and the whole text is shown.
  const enabled = isWanted && !wasStreamed.current && Date.now() - firstShownAt < TYPING_MS;
  const typewriter = useTypewriter(text, undefined, { enabled });
  return typewriter.isAnimating ? typewriter : undefined;
}

/** The model that answered, and those that had failed before. */
function ModelBadge({ message: { role, generatedBy }, t }: { message: AgentMessage; t: Lookup }) {
  const config = useAppStore((state) => state.modelConfig);
  const locale = useAppStore((state) => state.resolvedLocale);
  // Stands after the hooks, which React needs to run in the same order at every render.
  if (role !== "assistant" || !generatedBy) return null;
  const failed = (generatedBy.fallbackFrom ?? []).map((model) => modelDisplayName(config, model));
  const from = failed.join(locale === "zh-CN" ? "、" : ", ");
  // With no failed models `from` is empty and its part is filtered out, so the separator appears
  // only between two real parts.
  const words = [
    t("agent.messageGeneratedBy", { model: modelDisplayName(config, generatedBy) }),
    from && t("agent.messageGeneratedByFallback", { from }),
  ];
  const text = words.filter(Boolean).join(" · ");
  return (
    <span className={styles.model} title={text}>
      <Icon name="neurology" small />
      <span>{text}</span>
    </span>
  );
}

function ToolInPreparation({ toolId, isChild, t }: { toolId: string; isChild: boolean; t: Lookup }) {
  // The hook stands left of `&&` on purpose: the other way round, a child's line would skip it and
  // change the order of hooks.
  const isOverBridge = useAgyBridgeLaneActive() && !isChild;
  return (
    <p className={styles.line} role="status">
      <Icon name="progress_activity" small turning />
      {t("agent.toolCalling", { name: toolLabel(toolId, t) })}
      {isOverBridge && (
        <span title={t("agent.bridgeToolBadgeTitle")}>
          <Badge>{t("agent.bridgeToolBadge")}</Badge>
        </span>
      )}
    </p>
  );
}
