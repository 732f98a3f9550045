/*
 * Lists the conversations held in the app store, marks the current one, and lets the author open,
 * stop or delete them. Rows come from `agentSessions` and their badges from a parallel array
 * derived from the same state, so a row and its badge meet by index. Opening, stopping and
 * deleting go through the store or its desktop bridge; the view itself keeps just the conversation
 * that awaits confirmation of its deletion. A hook watches the run states and reloads the list
 * when a run leaves the running phase.
 */
import type { SessionListEntry } from "@tessary/shared-contracts";
import { useEffect, useRef, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { Badge } from "../../kit/badge";
import { IconButton } from "../../kit/icon-button";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { DeleteConfirmDialog } from "../../shell/dialogs/delete-confirm-dialog";
import { formatMoment } from "../../shell/format-moment";
import type { AppState } from "../../store/app-store";
import { useAppStore } from "../../store/use-app-store";
import { SideView } from "../panel/side-view";
import { deriveSessionBadge, type SessionBadge } from "../session-badge";
import styles from "./agent-history.module.css";

interface AgentHistoryProps {
  /** Also after a conversation was chosen. */
  onClose: () => void;
}

/** The project's conversations, newest first. */
export function AgentHistory({ onClose }: AgentHistoryProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const sessions = useAppStore((state) => state.agentSessions);
  const current = useAppStore((state) => state.agentSessionId);
  // A draft has no session id yet, so it cannot be among the rows by id: it gets a row of its own
  // on top, which also keeps the empty notice away.
  const isDraft = useAppStore((state) => state.draftSession && !state.agentSessionId);
  // The selector builds a new array at each call. Without the shallow comparison every store
  // update would look like a change, even with equal badges.
  const badges = useAppStore(useShallow(badgesOfSessions));
  // The title is kept beside the id, so the dialog's question does not depend on the session still
  // being in the list.
  const [doomed, setDoomed] = useState<{ id: string; title: string }>();
  const list = useRef<HTMLUListElement>(null);
  useReloadAfterRuns();

  // The chat comes with the conversation: the former one would only be drawn to go at once.
  const open = async (sessionId: string) => {
    await useAppStore.getState().switchAgentSession(sessionId);
    // The ref is null once the view is unmounted, so a switch that finishes after the author left
    // does not call `onClose`. If a switch is still under way at this point, the view stays open
    // as well.
    if (list.current && !useAppStore.getState().sessionSwitching) onClose();
  };

  return (
    <SideView title={t("agent.history")} onClose={onClose}>
      <ul ref={list} className={styles.list}>
        {isDraft && (
          <li className={styles.session} aria-current="true">
            <div className={styles.open}>
              <span className={styles.title}>{t("agent.draftSession")}</span>
              <span className={styles.meta}>{t("agent.draftSessionMeta")}</span>
            </div>
          </li>
        )}
        {sessions.map((session, at) => (
          <SessionRow
            key={session.id}
            session={session}
            badge={badges[at] ?? "idle"}
            isCurrent={session.id === current}
            t={t}
            onOpen={() => void open(session.id)}
            onDelete={() => setDoomed({ id: session.id, title: titleOf(session, t) })}
          />
        ))}
      </ul>
      {sessions.length === 0 && !isDraft && <p className={styles.empty}>{t("agent.noHistory")}</p>}
      <DeleteConfirmDialog
        open={doomed !== undefined}
        title={t("agent.deleteSession")}
        description={t("agent.deleteSessionConfirm", { title: doomed?.title ?? "" })}
        confirmLabel={t("agent.deleteSessionAction")}
        cancelLabel={t("projects.cancel")}
        onCancel={() => setDoomed(undefined)}
        onConfirm={() => {
          // The deletion is not awaited: the dialog closes at once.
          if (doomed) void useAppStore.getState().deleteAgentSession(doomed.id);
          setDoomed(undefined);
        }}
      />
    </SideView>
  );
}

/**
 * `idle` has no entry, so each look-up must come after a check against it.
 */
const BADGES = {
  running: { key: "agent.badgeRunning", tone: "work" },
  awaiting_confirm: { key: "agent.badgeAwaitingConfirm", tone: "author" },
  awaiting_review: { key: "agent.badgeAwaitingReview", tone: "author" },
} as const;

interface SessionRowProps {
  session: SessionListEntry;
  badge: SessionBadge;
  isCurrent: boolean;
  t: Lookup;
  onOpen: () => void;
  onDelete: () => void;
}

function SessionRow({ session, badge, isCurrent, t, onOpen, onDelete }: SessionRowProps) {
  const { id, updatedAt, messageCount } = session;
  const locale = useAppStore((state) => state.resolvedLocale);
  // `toISOString` throws a RangeError for an invalid date, so `updatedAt` has to be a value that
  // `Date` can read.
  const date = formatMoment(new Date(updatedAt).toISOString(), locale, { dateStyle: "short" });
  const label = badge !== "idle" && t(BADGES[badge].key);
  return (
    <li className={styles.session} aria-current={isCurrent || undefined}>
      <button type="button" className={styles.open} onClick={onOpen}>
        <span className={styles.title}>{titleOf(session, t)}</span>
        <span className={styles.meta}>
          {date} · {t("agent.batchMessagesCount", { count: messageCount })}
        </span>
      </button>
      {badge !== "idle" && (
        <Tooltip label={label} placement="top">
          <span className={styles.badge}>
            <Badge tone={BADGES[badge].tone}>
              <i data-running={badge === "running" || undefined} />
              {label}
            </Badge>
          </span>
        </Tooltip>
      )}
      <span className={styles.actions}>
        {badge === "running" && <IconButton icon="stop" label={t("agent.stop")} onClick={() => stopRun(id)} />}
        <IconButton icon="delete" label={t("agent.deleteSession")} onClick={onDelete} />
      </span>
    </li>
  );
}

/**
 * An empty title counts as missing too, which `??` would let through.
 */
const titleOf = ({ title }: SessionListEntry, t: Lookup): string => title || t("common.untitled");

/**
 * Keeps the order and length of `agentSessions`; the rows rely on that when they pick their badge
 * by index.
 */
const badgesOfSessions = (state: AppState): SessionBadge[] =>
  state.agentSessions.map(({ id }) => deriveSessionBadge(state, id));

/** The row changes when the run's end arrives. */
function stopRun(sessionId: string): void {
  // Callers do not wait for this, so a failure is logged here instead of becoming an unhandled
  // rejection.
  useAppStore.desktop.abortAgentRun(sessionId).catch((error) => console.warn("[agent history]", error));
}

/** A run that ends leaves its conversation with another title, date and length. */
function useReloadAfterRuns(): void {
  const runs = useAppStore((state) => state.agentRunStates);
  // The ids that were running at the last look. A ref, because changing it must not cause another
  // render.
  const known = useRef<ReadonlySet<string>>(new Set());
  useEffect(() => {
    const running = new Set(Object.keys(runs).filter((id) => runs[id]?.phase === "running"));
    // With a and b known and only b running now, a has ended and the list is reloaded. An id that
    // is new among the running ones does not count, and at mount the known set is empty, so
    // nothing is reloaded then.
    const hasEnded = [...known.current].some((id) => !running.has(id));
    // Must follow the comparison: replaced earlier, the set would be compared with itself and no
    // end would ever be found.
    known.current = running;
    if (hasEnded) void useAppStore.getState().loadAgentSessions();
  }, [runs]);
}
