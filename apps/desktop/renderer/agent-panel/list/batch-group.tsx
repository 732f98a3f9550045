/*
 * Renders a batch as a header button with its progress and, when unfolded, its messages. The
 * header's figures come from the latest batch metadata in the tool messages; without any, it shows
 * the number of messages instead. Whether a batch is open is kept in the app store under its id,
 * not in the component. The unfolded body gathers the messages of child agents into groups and
 * renders the others one by one. A folded batch at the end of the conversation still shows its
 * last words beneath, once the agent is no longer loading.
 */
import { memo, useMemo } from "react";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { parseChildTag } from "../events/child-tag";
import { AgentMessageItem } from "../message/message-item";
import type { AgentMessage } from "../records";
import { gearLabelKey } from "../settings/gear-options";
import styles from "./batch-group.module.css";
import { batchProgressFrom, latestBatchMeta, sceneNameIn } from "./batch-progress";
import { ChildExecutionGroup } from "./child-group";
import { resolvedCallsOf } from "./conversation-facts";
import { groupChildTags } from "./group-messages";

interface BatchGroupProps {
  batchId: string;
  messages: readonly AgentMessage[];
  /** Its last message is the conversation's. */
  isLastOverall: boolean;
  agentLoading: boolean;
  resolvedToolCallIds: ReadonlySet<string>;
}

/** The messages of a batch behind one line that says how far it is. */
export const BatchGroup = memo(function BatchGroup({
  batchId,
  messages,
  isLastOverall,
  agentLoading,
  resolvedToolCallIds,
}: BatchGroupProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // A batch without an entry counts as folded; a press on the header writes the opposite of what
  // is shown.
  const isOpen = useAppStore((state) => state.agentBatchExpanded[batchId] ?? false);
  // Recomputed when the messages array is replaced, so a change made inside the same array would
  // go unseen. With scenes a, b and c planned and a done, this gives done 1, total 3 and b as the
  // current scene.
  const progress = useMemo(() => {
    const meta = latestBatchMeta(messages);
    return meta && batchProgressFrom(meta);
  }, [messages]);
  const sceneGraph = useAppStore((state) => state.creativeFields.scene_graph);
  const currentSceneId = progress?.currentSceneId;
  // The name comes from the scene graph in the store, not from the batch, so a new title shows
  // without a new report from a tool.
  const scene = useMemo(() => sceneNameIn(sceneGraph, currentSceneId), [sceneGraph, currentSceneId]);
  // Searched from the end, past tool messages and blank ones; a child's message with nothing
  // behind its tag counts as blank. The predicate is a const declared further down, which works
  // because it is first read at render, after the module has loaded.
  const lastWords = messages.findLast(saysSomething);
  const count = t("agent.batchMessagesCount", { count: messages.length });

  return (
    <>
      <section className={styles.batch}>
        <button
          type="button"
          className={styles.head}
          aria-expanded={isOpen}
          onClick={() => useAppStore.getState().setAgentBatchExpanded(batchId, !isOpen)}
        >
          <Icon name={isOpen ? "expand_more" : "chevron_right"} small />
          <Icon name="stacks" small />
          <b>{t("agent.batchGroupTitle")}</b>
          <span className={styles.progress}>
            {progress ? (
              <>
                <span>{t("agent.batchProgressScenes", { done: progress.done, total: progress.total })}</span>
                {scene && (
                  <span className={styles.scene} title={scene}>
                    {t("agent.batchCurrentScene", { scene })}
                  </span>
                )}
                <span>{t(gearLabelKey(progress.gear))}</span>
              </>
            ) : (
              <span>{count}</span>
            )}
          </span>
          <span className={styles.count}>{messages.length}</span>
        </button>
        {isOpen && (
          <BatchMessages messages={messages} isLastOverall={isLastOverall} resolvedToolCallIds={resolvedToolCallIds} />
        )}
      </section>
      {!isOpen && isLastOverall && !agentLoading && lastWords && (
        <AgentMessageItem
          message={lastWords}
          isLatest
          resolvedToolCallIds={resolvedCallsOf(lastWords, resolvedToolCallIds)}
        />
      )}
    </>
  );
});

/** A tool has results, not words. */
const saysSomething = ({ role, content }: AgentMessage): boolean =>
  role !== "tool" && (parseChildTag(content)?.rest ?? content).trim() !== "";

function BatchMessages({
  messages,
  isLastOverall,
  resolvedToolCallIds,
}: Pick<BatchGroupProps, "messages" | "isLastOverall" | "resolvedToolCallIds">) {
  const groups = useMemo(() => groupChildTags(messages), [messages]);
  // Undefined unless this batch ends the conversation, so that no message here is taken for the
  // latest. The group check below tests for undefined first, because at(-1) of an empty list would
  // be equal to it.
  const tail = isLastOverall ? messages.at(-1) : undefined;
  return (
    <div className={styles.body}>
      {groups.map((group, at) =>
        group.type === "single" ? (
          <AgentMessageItem
            key={group.message.id}
            message={group.message}
            isLatest={group.message === tail}
            resolvedToolCallIds={resolvedCallsOf(group.message, resolvedToolCallIds)}
          />
        ) : (
          <ChildExecutionGroup
            // biome-ignore lint/suspicious/noArrayIndexKey: messages only come behind the others
            key={`child-${at}-${group.source}-${group.role}`}
            source={group.source}
            role={group.role}
            depth={group.depth}
            messages={group.messages}
            isLatestGroup={tail !== undefined && group.messages.at(-1) === tail}
            resolvedToolCallIds={resolvedToolCallIds}
          />
        ),
      )}
    </div>
  );
}
