/*
 * Scans the manuscript for faults, has a model judge them and mends chapters, holding each outcome
 * in the store. A scan stores the report together with its patches; the judging needs that report,
 * and the mending sends the patches of the ticked chapters. Mending saves the open tabs first,
 * lets the main process write, brings the tabs up to date and then scans again. Most waits are
 * followed by a check that the same project is still open, so that a late answer changes nothing
 * in the next one.
 */
import {
  errorMessage,
  type LintChapterFile,
  type LintClassifyResult,
  type LintFixPatch,
  type LintFullReport,
  type LintLevel,
  type LintRuleText,
  type LintSkippedChapter,
} from "@tessary/shared-contracts";
import { FALLBACK_LOCALE, type TextValues, translate } from "../../locales/translate";
import type { CreateSlice } from "../create-slice";
import { readTabText } from "../file-tabs/read-tabs";
import { baseName, normalizePath } from "../project/project-paths";
import { stillOpen } from "../project/still-open";
import { registerProjectReset } from "../project-reset";
import { type ToastLevel, useToastStore } from "../toasts";
import { toastError } from "./lint-refusals";

/** The lint of the whole manuscript, in the bottom panel. */
export interface LintSlice {
  /**
   * Null until a scan succeeds. A scan that fails leaves the earlier report and all that belongs
   * to it in place.
   */
  lintReport: LintFullReport | null;
  lintChapterFiles: LintChapterFile[];
  lintSkipped: LintSkippedChapter[];
  lintFixPatches: LintFixPatch[];
  /** By id, what the rules say that have found something. */
  lintRules: Record<string, LintRuleText>;
  /**
   * Belongs to the report in `lintReport` and goes when a new one is stored.
   */
  lintClassifyResult: LintClassifyResult | null;
  /** Whether a model could judge the findings. Null until it was asked. */
  lintModelAvailable: boolean | null;
  lintScanning: boolean;
  lintClassifying: boolean;
  lintApplying: boolean;
  lintSeverityFilter: "all" | LintLevel;
  /** The chapters that the author ticked for mending. */
  lintSelectedChapterIds: string[];
  lintConfirmOpen: boolean;

  // A member of the desktop API that is missing answers nothing, and none of these rejects.
  runLintScan(): Promise<void>;
  /** Lets a model say which findings are real faults. */
  runLintClassify(): Promise<void>;
  /** Mends the ticked chapters and scans again. */
  runLintApplyFix(): Promise<void>;
  probeLintModel(): Promise<void>;

  setLintSeverityFilter(filter: LintSlice["lintSeverityFilter"]): void;
  toggleLintChapterSelected(chapterId: string): void;
  setLintConfirmOpen(open: boolean): void;
}

export const createLintSlice: CreateSlice<LintSlice> = (set, get, desktop) => {
  // The severity filter and the answer about the model are not tied to a project, so they outlast
  // the reset.
  registerProjectReset(() => set({ ...noReport(), ...idle }));

  const toast = (level: ToastLevel, key: string, values?: TextValues) =>
    useToastStore.getState().showToast(translate(get().resolvedLocale || FALLBACK_LOCALE, key, values), level);

  /** The main process writes into the files, so what was typed has to be there first. */
  async function saveTyped(): Promise<boolean> {
    // One failed file is enough to stop the mending, even if the other tabs were saved.
    const { failed } = await get().saveAllOpenFiles();
    if (failed.length > 0) tellUnsaved(failed);
    return failed.length === 0;
  }

  const tellUnsaved = (paths: readonly string[]) =>
    toast("error", "fileEditor.saveFailedToast", { names: paths.map(baseName).join(", ") });

  /** Text that was typed since the save stays, and the tab then tells of both. */
  async function takeOver(path: string) {
    // Looked up before the read, so that `savedContent` is what the tab held as saved when the
    // reading began. A file without a text tab needs nothing.
    const asked = get().openFiles.find((tab) => tab.path === path);
    if (asked?.kind !== "text") return;
    const text = await readTabText(desktop, path);
    if (text !== null) get().reconcileExternalFile(path, text, asked.savedContent);
  }

  // Errors are not caught here: they reach `runLintApplyFix`, which reports them and lowers the
  // flag.
  async function applyFix(projectPath: string, patches: LintFixPatch[], isStillOpen: () => boolean) {
    // The project is checked after the save, because it can change during that wait and the
    // patches would then belong to the one before.
    if (!(await saveTyped()) || !isStillOpen()) return;
    const reply = await desktop.lintApplyFix?.({ projectPath, patches });
    if (!reply || !isStillOpen()) return;
    if (!reply.ok) {
      toastError(get().resolvedLocale, reply.error, reply.message);
      return;
    }
    const written = reply.results.filter((result) => result.written);
    // A file that needed no change is no failure. Of three results, one written, one
    // "nothing-to-fix" and one with another note, the success toast counts 1 and the error toast
    // names 1.
    const failed = reply.results.filter(({ written, note }) => !written && note !== "nothing-to-fix");
    if (written.length > 0) toast("success", "lint.applySuccess", { n: written.length });
    if (failed.length > 0) tellUnsaved(failed.map(({ filePath }) => filePath));
    for (const { filePath } of written) {
      await takeOver(normalizePath(filePath));
      // Each tab waits for a read of its file, so the project is checked again before the next
      // one.
      if (!isStillOpen()) return;
    }
    // The patches were made for the text before the mending. A successful scan replaces them and
    // clears the ticks.
    await get().runLintScan();
  }

  return {
    ...noReport(),
    ...idle,
    lintModelAvailable: null,
    lintSeverityFilter: "all",

    async runLintScan() {
      const path = get().currentProject?.path;
      if (!path) {
        toast("error", "lint.noProject");
        return;
      }
      // Taken before the first wait, so that it stands for the project whose path is sent.
      const isStillOpen = stillOpen(get);
      set({ lintScanning: true });
      try {
        const reply = await desktop.lintScanFull?.({ projectPath: path });
        if (!isStillOpen()) return;
        if (reply?.ok) {
          // `skipped` may be missing from the answer and then counts as an empty list.
          const { report, chapterFiles, fixPatches, skipped = [], rules } = reply;
          // Starting from `noReport` also drops the verdicts, the ticks and the open confirmation,
          // which refer to the old findings.
          set({
            ...noReport(),
            lintReport: report,
            lintChapterFiles: chapterFiles,
            lintFixPatches: fixPatches,
            lintSkipped: skipped,
            lintRules: rules,
          });
        } else if (reply) {
          toastError(get().resolvedLocale, reply.error, reply.message);
        }
      } catch (error) {
        if (isStillOpen()) toastError(get().resolvedLocale, "operation-failed", errorMessage(error));
      }
      // Lowered after success and failure alike. If the project changed, the flag is left alone,
      // as it may by now belong to a scan of the next one.
      if (isStillOpen()) set({ lintScanning: false });
    },

    async runLintClassify() {
      const path = get().currentProject?.path;
      // Kept to compare by identity after the wait: each successful scan stores the report object
      // of its own answer.
      const { lintReport } = get();
      if (!path || !lintReport) return;
      const isStillOpen = stillOpen(get);
      set({ lintClassifying: true });
      let reply: LintClassifyResult | undefined;
      try {
        reply = await desktop.lintClassify?.({ projectPath: path });
      } catch (error) {
        // Only logged, since the missing reply turns into a degraded result below.
        console.warn("[runLintClassify]", errorMessage(error));
      }
      if (!isStillOpen()) return;
      // A report that came meanwhile has other findings.
      const isCurrent = get().lintReport === lintReport;
      // The flag falls even when the verdicts are dropped as outdated. Without a reply the result
      // is an empty list marked as degraded, which differs from null, where nothing was judged.
      set({
        lintClassifying: false,
        ...(isCurrent && { lintClassifyResult: reply ?? { verdicts: [], degraded: true } }),
      });
    },

    async runLintApplyFix() {
      const path = get().currentProject?.path;
      if (!path) return;
      const { lintFixPatches, lintSelectedChapterIds } = get();
      // A ticked chapter without a patch adds nothing: with c1 and c3 ticked and patches for c1
      // and c2, only that of c1 is sent.
      const patches = lintFixPatches.filter(({ chapterId }) => lintSelectedChapterIds.includes(chapterId));
      if (patches.length === 0) {
        toast("error", "lint.noFixSelection");
        return;
      }
      const isStillOpen = stillOpen(get);
      // The confirmation closes at once, while `lintApplying` stays up through the saving, the
      // writing and the new scan.
      set({ lintApplying: true, lintConfirmOpen: false });
      try {
        await applyFix(path, patches, isStillOpen);
      } catch (error) {
        if (isStillOpen()) toastError(get().resolvedLocale, "operation-failed", errorMessage(error));
      }
      if (isStillOpen()) set({ lintApplying: false });
    },

    async probeLintModel() {
      let isAvailable: boolean | undefined;
      try {
        isAvailable = (await desktop.lintModelProbe?.())?.available;
      } catch (error) {
        console.warn("[probeLintModel]", errorMessage(error));
      }
      // A failed call and a missing member both count as no model, so null is left only before the
      // first answer. No project is involved, hence no check for one.
      set({ lintModelAvailable: isAvailable ?? false });
    },

    setLintSeverityFilter: (lintSeverityFilter) => set({ lintSeverityFilter }),
    // Builds a new list each time, and reads the ids from the state passed in, so that quick
    // toggles build on each other.
    toggleLintChapterSelected: (chapterId) =>
      set(({ lintSelectedChapterIds: ids }) => ({
        lintSelectedChapterIds: ids.includes(chapterId) ? ids.filter((id) => id !== chapterId) : [...ids, chapterId],
      })),
    setLintConfirmOpen: (lintConfirmOpen) => set({ lintConfirmOpen }),
  };
};

/**
 * A function, so that each reset gets lists and records of its own. It stands below its use, which
 * works because the slice is created after this module has run.
 */
const noReport = () => ({
  lintReport: null,
  lintChapterFiles: [],
  lintSkipped: [],
  lintFixPatches: [],
  lintRules: {},
  lintClassifyResult: null,
  lintSelectedChapterIds: [],
  lintConfirmOpen: false,
});

const idle = { lintScanning: false, lintClassifying: false, lintApplying: false };
