import type { ProjectMeta, ProjectMetaInput } from "@tessary/shared-contracts";
import { baseName, normalizePath } from "./project-paths";
import type { ProjectRecord } from "./project-record";

/** What the project document's meta says of a project, by the names that the window and the document give it. */
const DOCUMENT_NAMES = {
  name: "name",
  type: "type",
  logline: "logline",
  synopsis: "synopsis",
  genre: "genre",
  theme: "theme",
  writingStyle: "writing_style",
  tone: "tone",
  coverImage: "cover_image",
} as const satisfies Partial<Record<keyof ProjectRecord, keyof ProjectMeta>>;

type Detail = keyof typeof DOCUMENT_NAMES;
const details = Object.keys(DOCUMENT_NAMES) as Detail[];

/** Counts the edits of the open project's details, so that one made during a save is known to be unsaved after it. */
export interface UnsavedDetails {
  /** Begins anew when the path is another: an edit of one project never makes the next look unsaved. */
  syncScope(projectPath: string | null): void;
  isFor(projectPath: string): boolean;
  exist(): boolean;
  edit(patch: Partial<ProjectRecord>): void;
  /** What a save sends. Call `saved` once it has been accepted. */
  beginSave(project: ProjectRecord): { input: ProjectMetaInput; saved(): void };
  /**
   * Call it when the document is asked for. The answer takes a project over as the document tells of it, without what
   * the author edited since or had not saved by then.
   */
  beginRead(): (project: ProjectRecord, meta: ProjectMeta) => ProjectRecord;
}

export function createUnsavedDetails(): UnsavedDetails {
  let scope: string | null = null;
  let version = 0;
  let savedVersion = 0;
  let editedIn = new Map<Detail, number>();

  return {
    syncScope(projectPath) {
      if (scope === projectPath) return;
      scope = projectPath;
      version = 0;
      savedVersion = 0;
      editedIn = new Map();
    },
    isFor: (projectPath) => scope === projectPath,
    exist: () => version > savedVersion,

    edit(patch) {
      version += 1;
      for (const detail of details) if (Object.hasOwn(patch, detail)) editedIn.set(detail, version);
    },

    beginSave(project) {
      const saving = version;
      // Others write details too, such as the leader: what the author did not touch stays as it is stored. Name, type and
      // number go along always, because a folder without a document gets one from them.
      const edited = details.filter((detail) => (editedIn.get(detail) ?? 0) > savedVersion);
      const input = Object.fromEntries(edited.map((detail) => [DOCUMENT_NAMES[detail], project[detail] ?? null]));
      return {
        input: { ...input, name: project.name, type: project.type, projectId: project.projectId ?? null },
        saved() {
          savedVersion = Math.max(savedVersion, saving);
        },
      };
    },

    beginRead() {
      const savedBefore = savedVersion;
      return (project, meta) => {
        const isKnown = (detail: Detail) =>
          project[detail] === meta[DOCUMENT_NAMES[detail]] || (detail === "coverImage" && isOwnCover(project, meta));
        const taken = details.filter((detail) => (editedIn.get(detail) ?? 0) <= savedBefore && !isKnown(detail));
        if (taken.length === 0) return project;
        return { ...project, ...Object.fromEntries(taken.map((detail) => [detail, meta[DOCUMENT_NAMES[detail]]])) };
      };
    },
  };
}

/** The document names the cover by the path that it had before the project was moved, or has on another computer. */
const isOwnCover = ({ path, coverImage = "" }: ProjectRecord, { cover_image = "" }: ProjectMeta): boolean =>
  coverImage !== "" && normalizePath(coverImage) === `${normalizePath(path)}/${baseName(cover_image)}`;
