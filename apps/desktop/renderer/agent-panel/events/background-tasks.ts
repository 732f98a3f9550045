/*
 * Keeps one entry for each background task, filed under its child session, and tells the author
 * when a task ends. An update is first merged into the entry, then the child's run state is set
 * and its stream buffers are purged, and a toast comes last if one is wanted.
 */
import type { BgUpdate } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import { useToastStore } from "../../store/toasts";
import { roleLabel } from "../labels/role-label";
import type { BgTaskEntry } from "../records";
import type { EventPlace } from "./event-place";
import { changeEntry } from "./session-entry";
import { isSessionDeleted } from "./session-memory";
import { purgeSessionStreams } from "./stream-buffers";

type BgTaskPatch = Partial<BgTaskEntry> & Pick<BgTaskEntry, "childSessionId">;

/** What shows of a task. When it began and for whom it works is told again and again, and is no change. */
const SHOWN_FIELDS = ["taskId", "role", "status", "notify", "digest", "error", "projectPath"] as const;
const TOAST_MS = 5000;

export function upsertBgTaskEntry(store: AppStore, patch: BgTaskPatch): void {
  changeEntry(store, "bgTasksByChildSession", patch.childSessionId, (known) => {
    // A shown field missing from the patch is compared with itself and so counts as equal. A patch
    // that only repeats the status "running" returns the known entry and leaves updatedAt alone.
    if (known && SHOWN_FIELDS.every((field) => (patch[field] ?? known[field]) === known[field])) return known;
    const now = Date.now();
    // The order of the spreads matters: defaults fill a first entry, what is known overrides them,
    // and the patch overrides both.
    return {
      taskId: null,
      parentSessionId: null,
      role: "",
      status: "running",
      notify: "toast",
      startedAt: now,
      ...known,
      ...patch,
      updatedAt: now,
    };
  });
}

/** A background child has ended. The event belongs to its parent's conversation. */
export function applyBgUpdate({ store, sessionId, projectPath }: EventPlace, update: BgUpdate): void {
  const { childSessionId, taskId, role, status, notify, digest, startedAt, error } = update;
  if (isSessionDeleted(childSessionId)) return;
  const inProject = projectPath && { projectPath };
  upsertBgTaskEntry(store, {
    childSessionId,
    taskId,
    role,
    status,
    notify,
    digest,
    startedAt,
    parentSessionId: sessionId,
    ...(error && { error }),
    ...inProject,
  });
  // An aborted task ends as "idle", like a completed one.
  const phase = status === "failed" ? "error" : "idle";
  store.getState().setAgentRunState(childSessionId, { phase, activity: undefined, ...inProject });
  purgeSessionStreams({ store, sessionId: childSessionId, projectPath });

  // The entry and run state are already up to date here; leaving early skips only the toast.
  if (notify !== "toast" || status === "aborted") return;
  const locale = store.getState().resolvedLocale;
  const key = status === "failed" ? "agent.bgTaskFailedToast" : "agent.bgTaskCompletedToast";
  const message = translate(locale, key, { role: roleLabel(role, (name) => translate(locale, name)) });
  useToastStore.getState().showToast(message, status === "failed" ? "warning" : "info", TOAST_MS);
}
