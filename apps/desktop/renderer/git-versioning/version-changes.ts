import { errorMessage } from "@tessary/shared-contracts";
import type { StoreApi } from "zustand";
import { type TextValues, translate } from "../locales/translate";
import { requestConfirm } from "../shell/dialogs/request-confirm";
import type { AppStore } from "../store/app-store";
import { saveUnsavedWork, saveVersion } from "../store/project/save-version";
import { stillOpen } from "../store/project/still-open";
import { tellAuthor } from "../store/tell-author";
import type { VersionHistory } from "./version-history";

/** The keys of its texts. */
interface Question extends Record<"title" | "message" | "confirmLabel", string> {
  variant?: "danger";
}
const RESTORE: Question = {
  title: "timeline.restoreVersion",
  message: "timeline.restoreWarning",
  confirmLabel: "timeline.restore",
  variant: "danger",
};
/** What is in no version yet goes along. A switch that would overwrite it is refused. */
const SWITCH: Question = {
  title: "timeline.switchBranch",
  message: "timeline.switchWarning",
  confirmLabel: "timeline.switch",
};

/**
 * What the author does with the versions of the project that is open now. Each tells how it went; `save` and
 * `createBranch` also answer whether their form is done with.
 */
export function createVersionChanges(app: Pick<AppStore, "getState" | "desktop">, history: StoreApi<VersionHistory>) {
  const { getState, desktop } = app;
  const isStillOpen = stillOpen(getState);
  const projectPath = getState().currentProject?.path ?? "";
  const t = (key: string, values?: TextValues) => translate(getState().resolvedLocale, key, values);

  /** Undefined when it failed: the author knows why by then. */
  async function attempt<Result>(failureKey: string, work: () => Promise<Result>): Promise<Result | undefined> {
    try {
      return await work();
    } catch (error) {
      if (isStillOpen()) tellAuthor(app, "error", failureKey, { reason: errorMessage(error) });
      return undefined;
    }
  }

  /** What was typed is saved before, and what is in no version yet is asked about. */
  async function mayReplaceFiles(question: Question): Promise<boolean> {
    await saveUnsavedWork(app);
    if (!isStillOpen()) return false;
    const changes = await desktop.gitStatusCount(projectPath);
    const mayReplace =
      changes === 0 ||
      (await requestConfirm({
        title: t(question.title),
        message: t(question.message, { n: changes }),
        confirmLabel: t(question.confirmLabel),
        variant: question.variant,
      }));
    return mayReplace && isStillOpen();
  }

  /** Answers whether it was done. The steps of undo belong to the plan that goes, and come back when it stays. */
  async function replaceFiles(question: Question, replace: () => Promise<unknown>): Promise<boolean> {
    if (!(await mayReplaceFiles(question))) return false;
    const bringBackSteps = getState().forgetFieldSteps();
    try {
      await replace();
      return true;
    } catch (error) {
      if (isStillOpen()) bringBackSteps();
      throw error;
    }
  }

  return {
    async save(message: string, tag: string): Promise<boolean> {
      const isSaved = await saveVersion(app, message.trim(), tag.trim() || undefined, "timeline.nodeCreateFailed");
      if (isSaved && isStillOpen()) tellAuthor(app, "success", "timeline.nodeCreated");
      return isSaved;
    },

    async createBranch(name: string, fromOid: string): Promise<boolean> {
      const isCreated = await attempt("timeline.branchCreateFailed", async () => {
        await desktop.gitCreateBranch(projectPath, name.trim(), fromOid);
        return true;
      });
      if (!isCreated) return false;
      await history.getState().refresh();
      if (isStillOpen()) tellAuthor(app, "success", "timeline.branchCreated");
      return true;
    },

    /** The push of the main process brings the new branch into the panel. */
    switchBranch: (name: string) =>
      attempt("timeline.checkoutFailed", () =>
        replaceFiles(SWITCH, () => desktop.gitCheckoutBranch(projectPath, name)),
      ),

    restoreVersion: (oid: string) =>
      attempt("timeline.restoreFailed", async () => {
        const message = t("timeline.restoreMessage", { id: oid.slice(0, 7) });
        if (!(await replaceFiles(RESTORE, () => desktop.gitRestoreVersion(projectPath, oid, message)))) return;
        await history.getState().refresh();
        if (isStillOpen()) tellAuthor(app, "success", "timeline.restoreSuccess");
      }),

    /** False when the project folder could not be put under version management. */
    async enable(): Promise<boolean> {
      try {
        await desktop.gitInit(projectPath);
        await history.getState().refresh();
        return true;
      } catch (error) {
        console.warn("[timeline] version management was not enabled:", errorMessage(error));
        return false;
      }
    },
  };
}
