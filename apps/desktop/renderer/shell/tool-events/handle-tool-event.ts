/*
 * Sorts each event into toasts, notifications, tab updates and delayed reads. Dead logins, the
 * agent fallback and database damage are handled without regard to a project; other events must
 * name one, and all but the quarantine must name the open one. Those are first passed on to the
 * pages and then acted upon here. Open tabs are brought up to date at once, while words, chapters
 * and the document go through `refreshes`, which waits for a burst to end.
 */
import { isFilledText, type ToolEvent } from "@tessary/shared-contracts";
import { FALLBACK_LOCALE, type TextValues, translate } from "../../locales/translate";
import { followRenamedFiles } from "../../store/file-tabs/follow-renamed-files";
import { reconcileTab } from "../../store/file-tabs/reconcile-tab";
import { normalizePath } from "../../store/project/project-paths";
import { DOCUMENT_FILE } from "../../store/project/read-document";
import type { RefreshedStore } from "../../store/project/refresh-document";
import { type ToastLevel, useToastStore } from "../../store/toasts";
import { isChapterMarkdownPath, pathInProject } from "./event-paths";
import { pushDatabaseNotification, pushQuarantineNotification } from "./quarantine-notice";
import type { EventRefreshes } from "./refresh-after-events";

/** How pages hear of the open project's events: sent on the window, with the event as its detail. */
export const TOOL_EVENT = "brimel:tool-event";

const CLI_AUTH_DEAD_TOAST_MS = 30_000;
const CLI_TEXT_AGENT_FALLBACK_TOAST_MS = 15_000;
const DOCX_TOAST_MS = 5000;

type EventOf<Type extends ToolEvent["type"]> = Extract<ToolEvent, { type: Type }>;

/** Keeps the window in step with what agents, other programs and the main process did. */
export function handleToolEvent(store: RefreshedStore, refreshes: EventRefreshes, event: ToolEvent): void {
  if (event.type === "cli:auth-dead") {
    warnOfDeadLogins(store, event);
  } else if (event.type === "cli:text-agent-fallback") {
    toast(store, "warning", "notifications.cliTextAgentFallback", {}, CLI_TEXT_AGENT_FALLBACK_TOAST_MS);
  } else if (event.type === "database:damaged") {
    pushDatabaseNotification(store, event);
  } else if (typeof event.projectPath === "string") {
    // Both this and the open path are normalized before they are compared, so "C:\书" and "C:/书"
    // are the same project.
    const projectPath = normalizePath(event.projectPath);
    const openPath = store.getState().currentProject?.path;
    // Told of every project: the damaged document may be the reason why none is open.
    if (event.type === "project:quarantined") pushQuarantineNotification(store, event, projectPath);
    else if (openPath && normalizePath(openPath) === projectPath)
      handleProjectEvent(store, refreshes, event, projectPath);
  }
}

function handleProjectEvent(store: RefreshedStore, refreshes: EventRefreshes, event: ToolEvent, projectPath: string) {
  // Sent before the switch, so types that have no case below reach the pages too. Dispatching is
  // synchronous: listeners run before anything below has changed the store.
  window.dispatchEvent(new CustomEvent(TOOL_EVENT, { detail: event }));
  switch (event.type) {
    case "style_input_requested":
      store.getState().requestStyleInput(event.prompt || undefined);
      break;
    case "docx:converting":
      toast(store, "info", "fileEditor.docxConverting", { name: event.name }, DOCX_TOAST_MS);
      break;
    case "file:changed":
      takeOverFiles(store, refreshes, event, projectPath);
      refreshes.countWords();
      break;
    case "chapter:changed":
      refreshes.readChapters();
      refreshes.countWords();
      break;
    case "outline:changed":
      refreshes.readDocument();
      break;
    case "tessary:indexed":
      tellOfIndex(store, event);
  }
}

function takeOverFiles(
  store: RefreshedStore,
  refreshes: EventRefreshes,
  event: EventOf<"file:changed">,
  projectPath: string,
) {
  // A filled `paths` wins over `path`. With `paths` empty and `path` "" nothing is named, which
  // means that any file of the project may have changed.
  const named = event.paths?.length ? event.paths : [event.path].filter(isFilledText);
  const paths = named.map((path) => pathInProject(path, projectPath));
  const isAnyFile = paths.length === 0;
  // The watched folder tells of bursts; whoever writes for an agent names its one file.
  const isByAgent = event.paths === undefined;
  // Tabs go by full path, so "/notes.md", "notes.md" and the full path all become one entry,
  // `<project>/notes.md`.
  const changed = new Set(paths.map((path) => `${projectPath}/${path}`));
  // When no file is named, each open tab inside the project is checked. The slash after the folder
  // keeps out a neighbour: "/book2/a.md" does not lie in "/book".
  for (const { path } of store.getState().openFiles) {
    if (changed.has(path) || (isAnyFile && path.startsWith(`${projectPath}/`)))
      void reconcileTab(store, path, isByAgent);
  }
  // Not awaited, like the tabs above, so the reads below are scheduled without waiting for the
  // disk.
  void followRenamedFiles(store, changed);
  if (isAnyFile) {
    // Without names there is no telling what changed, so document and chapters are both read, the
    // latter without a list of paths.
    refreshes.readDocument();
    refreshes.readChapters();
  } else if (paths.some((path) => isChapterMarkdownPath(path, projectPath))) refreshes.readChapters(paths);
  // Another program wrote the document: the next edit would put the former one back.
  else if (paths.includes(DOCUMENT_FILE)) refreshes.readDocument();
}

function warnOfDeadLogins(store: RefreshedStore, { keys }: EventOf<"cli:auth-dead">) {
  // Keys without a name are left out, so 甲, "" and 丙 are told as "甲、丙" in Chinese and "甲, 丙"
  // elsewhere.
  const names = (Array.isArray(keys) ? keys : []).map(({ keyName }) => keyName).filter(isFilledText);
  const keyName = names.join(store.getState().resolvedLocale === "zh-CN" ? "、" : ", ");
  toast(store, "warning", "notifications.cliAuthDead", { keyName }, CLI_AUTH_DEAD_TOAST_MS);
}

function tellOfIndex(store: RefreshedStore, event: EventOf<"tessary:indexed">) {
  // An error is told whatever the count. A success that indexed nothing stays silent, since there
  // is nothing for the author to know.
  if (event.status === "error") toast(store, "error", "kbIndex.indexedError", { reason: event.message ?? "" });
  else if (event.count > 0) toast(store, "success", "kbIndex.indexedSuccess", { n: event.count });
}

function toast(
  { getState }: Pick<RefreshedStore, "getState">,
  level: ToastLevel,
  key: string,
  values: TextValues,
  duration?: number,
) {
  // The text is fixed in the language of this moment; a toast already standing does not change
  // with the locale.
  const text = translate(getState().resolvedLocale || FALLBACK_LOCALE, key, values);
  useToastStore.getState().showToast(text, level, duration);
}
