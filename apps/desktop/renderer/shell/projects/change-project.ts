/*
 * Runs the changes to a project's folder through the desktop bridge and brings the recent list in
 * line afterwards. The bridge can refuse with a code or reject; both end as a translated text and
 * not as an exception. `changeName` returns that text for its caller to show, while
 * `deleteProject` shows it as a toast itself.
 */
import type { ProjectRefusal } from "@tessary/shared-contracts";
import { forgetProjectSessions } from "../../agent-panel/events/session-memory";
import { type Lookup, translate } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import { sameProjectPath } from "../../store/project/project-paths";
import type { ProjectRecord } from "../../store/project/project-record";
import { useToastStore } from "../../store/toasts";
import { toProjectMeta } from "./refresh-projects";

export type ProjectAction = "duplicate" | "rename" | "delete";

/**
 * A refusal without an entry falls back to the text of the action: for "delete" that is
 * `projects.deleteFailed`.
 */
const REFUSALS: Partial<Record<ProjectRefusal, string>> = {
  "invalid-name": "projects.invalidName",
  "name-exists": "projects.nameExists",
  "not-found": "projects.projectNotFound",
  "protected-path": "projects.protectedPath",
};

/** Duplicates the project under another name, or gives it that name. Answers with what stood in the way, if anything. */
export async function changeName(
  store: AppStore,
  action: "duplicate" | "rename",
  { path }: ProjectRecord,
  name: string,
): Promise<string | undefined> {
  // Both are called without their object below, so neither may rely on `this`.
  const { duplicateProject, renameProject } = store.desktop;
  const t = textsOf(store);
  try {
    const answer = await (action === "duplicate" ? duplicateProject : renameProject)(path, name);
    if (!answer.ok) return getProjectOperationError(answer.error, action, t);
    // A rename that leaves the path as it was keeps its sessions. At a different path, anything
    // remembered under that path is dropped before the project is listed.
    if (!sameProjectPath(answer.project.path, path)) forgetProjectSessions(answer.project.path);
    store.getState().addRecentProject(toProjectMeta(answer.project));
    useToastStore.getState().showToast(t(`projects.${action}Success`, { name: answer.project.name }), "success");
    return undefined;
  } catch {
    return t("projects.operationFailed");
  }
}

/** Moves the project's folder to the recycle bin. Answers whether it went. */
export async function deleteProject(store: AppStore, { path, name }: ProjectRecord): Promise<boolean> {
  const { showToast } = useToastStore.getState();
  const t = textsOf(store);
  try {
    const answer = await store.desktop.deleteProject(path);
    if (!answer.ok) {
      showToast(getProjectOperationError(answer.error, "delete", t), "error");
      return false;
    }
    // Comes after the answer, so a refused or failed deletion leaves the project on the list.
    store.getState().removeRecentProject(path);
    showToast(t("projects.deleteSuccess", { name }), "success");
    return true;
  } catch {
    showToast(t("projects.operationFailed"), "error");
    return false;
  }
}

export const getProjectOperationError = (error: ProjectRefusal, action: ProjectAction, t: Lookup): string =>
  t(REFUSALS[error] ?? `projects.${action}Failed`);

/**
 * Looks the locale up at each call, so a language switched during the wait already applies to the
 * message that follows.
 */
const textsOf =
  (store: AppStore): Lookup =>
  (key, values) =>
    translate(store.getState().resolvedLocale, key, values);
