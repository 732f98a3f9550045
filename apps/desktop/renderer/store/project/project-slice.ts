import { type CreativeFieldKey, errorMessage, type ProjectMeta } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { CreateSlice } from "../create-slice";
import { isUnsaved } from "../file-tabs/file-tab";
import { knownVersionOf } from "./known-version";
import { clearLastProject, loadLastProject, persistLastProject } from "./last-project";
import type { ProjectRecord } from "./project-record";
import { createUnsavedDetails } from "./unsaved-details";

/**
 * `failed`: paths of the file tabs that could not be saved. `error`: why the project's details could not, or the names of
 * the fields that could not; then `fields` holds them.
 */
export interface FlushResult {
  failed: string[];
  error?: string;
  fields?: CreativeFieldKey[];
}
export type OpenResult = FlushResult & { opened: boolean };
export type CloseResult = FlushResult & { closed: boolean };

export interface ProjectSlice {
  currentProject: ProjectRecord | null;
  /** The open project's document has been read and its tabs are back: only then may pages write to it. */
  projectDocumentHydrated: boolean;
  projectWordCount: number;

  /** Saves what is unsaved in the open project first. When that fails, it stays open. */
  openProject(project: ProjectRecord): Promise<OpenResult>;
  /** Opens what was open when the window last ran, if its folder is still there. */
  restoreLastProject(): void;
  /** Sends nothing: the next `saveProject` or `flushDirty` does. */
  updateProjectMeta(patch: Partial<ProjectRecord>): void;
  closeProject(): Promise<CloseResult>;
  /** Rejects when the project's details cannot be saved. */
  saveProject(): Promise<void>;
  /** Whether the project's own details wait for that. */
  hasUnsavedDetails(): boolean;
  /**
   * Saves all unsaved tabs and details, and the fields that the disk has refused. Never rejects. `whileTyping`: see
   * `saveAllOpenFiles`.
   */
  flushDirty(whileTyping?: boolean): Promise<FlushResult>;
  /** Saves everything first, because the main process counts what lies in the files. */
  refreshWordCount(whileTyping?: boolean): Promise<void>;
  /** Call it when the document is asked for, and what it returns with the meta that came. */
  beginDetailsRead(): (meta: ProjectMeta) => void;
}

export const createProjectSlice: CreateSlice<ProjectSlice> = (set, get, desktop) => {
  let openRequestToken = 0;
  const unsavedDetails = createUnsavedDetails();

  const openPath = () => get().currentProject?.path ?? null;
  const hasUnsavedTabs = () => get().openFiles.some(isUnsaved);
  const hasUnsavedWork = (whileTyping = false) =>
    (whileTyping ? hasUnsavedTabs() : get().hasDirtyFiles()) ||
    unsavedDetails.exist() ||
    get().unwrittenFields().length > 0;

  async function saveEverything(path: string | null, whileTyping?: boolean): Promise<FlushResult> {
    if (hasUnsavedTabs()) {
      const { failed } = await get().saveAllOpenFiles(whileTyping);
      if (failed.length > 0) return { failed };
    }
    // Details edited during one save are saved by the next.
    while (path !== null && openPath() === path && unsavedDetails.isFor(path) && unsavedDetails.exist()) {
      await get().saveProject();
    }
    const fields = await get().saveUnwrittenFields();
    if (fields.length === 0 || openPath() !== path) return { failed: [] };
    const { resolvedLocale } = get();
    const names = fields.map((field) => translate(resolvedLocale, `creative.tabs.${field}`));
    return { failed: [], error: names.join(", "), fields };
  }

  return {
    currentProject: null,
    projectDocumentHydrated: false,
    projectWordCount: 0,

    async openProject(project) {
      openRequestToken += 1;
      const token = openRequestToken;
      const previousPath = openPath();
      unsavedDetails.syncScope(previousPath);

      if (previousPath !== null && previousPath !== project.path && hasUnsavedWork()) {
        const flushed = await get().flushDirty();
        if (isRefused(flushed)) return { opened: false, ...flushed };
        if (token !== openRequestToken || openPath() !== previousPath) return { opened: false, failed: [] };
      }

      const isOpenAlready = previousPath === project.path;
      set(
        isOpenAlready
          ? { currentProject: project }
          : { currentProject: project, projectDocumentHydrated: false, projectWordCount: 0 },
      );
      unsavedDetails.syncScope(project.path || null);
      persistLastProject(project);
      if (project.path) {
        desktop
          .touchProjectRegistration({ localFingerprint: project.path, coverImage: project.coverImage })
          .catch((error) => console.warn("[openProject] the list of projects was not updated:", errorMessage(error)));
      }
      return { opened: true, failed: [] };
    },

    restoreLastProject() {
      const project = loadLastProject();
      if (get().currentProject || !project) return;
      void restore(project);
    },

    updateProjectMeta(patch) {
      const project = get().currentProject;
      if (!project) return;
      unsavedDetails.syncScope(project.path);
      unsavedDetails.edit(patch);
      const changed = { ...project, ...patch };
      set({ currentProject: changed });
      persistLastProject(changed);
    },

    async closeProject() {
      const path = openPath();
      const flushed = await get().flushDirty();
      if (isRefused(flushed)) return { closed: false, ...flushed };
      if (openPath() !== path) return { closed: false, failed: [] };
      set({ currentProject: null, projectDocumentHydrated: false, projectWordCount: 0 });
      unsavedDetails.syncScope(null);
      clearLastProject();
      return { closed: true, failed: [] };
    },

    async saveProject() {
      const project = get().currentProject;
      if (!project?.path) return;
      const { path } = project;
      unsavedDetails.syncScope(path);
      const { input, saved } = unsavedDetails.beginSave(project);
      const answer = await knownVersionOf(desktop).ownWrite(
        path,
        () => desktop.saveProjectMeta(path, input),
        ({ ok }) => ok,
      );
      if (!answer.ok) throw new Error(answer.error);
      if (openPath() === path && unsavedDetails.isFor(path)) saved();
    },

    hasUnsavedDetails: () => unsavedDetails.exist(),

    async flushDirty(whileTyping) {
      const path = openPath();
      unsavedDetails.syncScope(path);
      if (!hasUnsavedWork(whileTyping)) return { failed: [] };

      get().setSaveStatus("saving");
      const result = await saveEverything(path, whileTyping).catch((error) => ({
        failed: [],
        error: errorMessage(error),
      }));
      if (openPath() !== path) {
        // Overtaken by a switch: the next project must not show this save for ever.
        if (get().saveStatus === "saving") get().setSaveStatus("idle");
      } else if (isRefused(result)) {
        get().setSaveStatus("error");
      } else if (hasUnsavedTabs()) {
        // Typed during the save: the next one is to come.
        get().setSaveStatus("idle");
      } else {
        get().setLastSavedAt(Date.now());
        get().setSaveStatus("saved");
      }
      return result;
    },

    async refreshWordCount(whileTyping) {
      const path = openPath();
      if (!path) return;
      // For an author who saves by hand, the words in their files count.
      if (get().autoSaveEnabled && isRefused(await get().flushDirty(whileTyping))) return;
      const projectWordCount = await desktop.wordCount(path);
      if (openPath() === path) set({ projectWordCount });
    },

    beginDetailsRead() {
      const takeOver = unsavedDetails.beginRead();
      return (meta) => {
        const project = get().currentProject;
        if (!project) return;
        const currentProject = takeOver(project, meta);
        if (currentProject === project) return;
        set({ currentProject });
        persistLastProject(currentProject);
      };
    },
  };

  async function restore(project: ProjectRecord) {
    let exists: boolean;
    try {
      exists = await desktop.pathExists(project.path).catch(async () => {
        // A folder outside of the author's documents is let in again by the list of their projects.
        await desktop.listRegisteredProjects();
        return desktop.pathExists(project.path);
      });
    } catch (error) {
      const reason = errorMessage(error);
      if (/path outside allowed scope/i.test(reason)) clearLastProject();
      else console.warn("[restoreLastProject] probe rejected (record kept):", reason);
      return;
    }
    if (!exists) {
      clearLastProject();
    } else if (!get().currentProject) {
      await get()
        .openProject(project)
        .catch((error) => console.warn("[restoreLastProject] openProject rejected:", errorMessage(error)));
    }
  }
};

const isRefused = ({ failed, error }: FlushResult) => failed.length > 0 || error !== undefined;
