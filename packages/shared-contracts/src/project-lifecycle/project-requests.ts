import { z } from "zod";
import type { PlannedEpisode } from "../chapter-files/episode-chapters";
import type { Chapter, Novel } from "../project-document/novel";
import { type ProjectMeta, projectType } from "../project-document/project-document";
import type { CreativeBrief } from "../story-planning/creative-brief";

/** `error` is the message of what went wrong. */
export type WriteResult = { ok: true } | { ok: false; error: string };

/** What a page knows of a project. Absent entries stay as they are; empty ones are removed. */
export interface ProjectMetaInput {
  name?: string;
  type?: string;
  logline?: string | null;
  synopsis?: string | null;
  genre?: string | null;
  theme?: string | null;
  tone?: string | null;
  writing_style?: string | null;
  writingStyle?: string | null;
  cover_image?: string | null;
  coverImage?: string | null;
  project_id?: string | null;
  projectId?: string | null;
  /** Begins the creative brief of a project that has none. */
  creativeBrief?: Partial<CreativeBrief>;
}

/** A stored project's meta, with the names that pages also know its entries by. */
export type StoredProjectMeta = ProjectMeta & {
  writingStyle?: string;
  coverImage?: string;
  projectId?: string;
  /** Another value each time that another program has written the document. */
  lastOutsideWrite?: string;
};

/** All that a project document says of its chapters. It is no document: nothing else of the plan can be read out of it. */
export interface StoredChapterList {
  episode_outlines: readonly PlannedEpisode[];
  novel: Pick<Novel, "chapters" | "former_chapters" | "episode_chapters">;
}

/** A chapter as a page holds it. What it leaves out stays as it is stored. */
export type ChapterInput = Partial<Chapter> & Pick<Chapter, "id">;

export const projectRegistrationInputSchema = z.object({
  /** The number that the project document carries. */
  projectId: z.string().nullish(),
  name: z.string(),
  type: projectType,
  /** The project folder. */
  localFingerprint: z.string(),
  /** The same folder, when it is given. */
  path: z.string().nullish(),
  coverImage: z.string().nullish(),
});
export type ProjectRegistrationInput = z.infer<typeof projectRegistrationInputSchema>;

/** A project as the list of projects shows it. */
export interface RegisteredProject {
  projectId: string;
  name: string;
  type: ProjectMeta["type"];
  path: string;
  coverImage?: string;
  lastOpenedAt?: string;
  createdAt: string;
  updatedAt: string;
}

export type ProjectRefusal =
  | "invalid-name"
  /** No such folder, no registration, or a folder whose document belongs to another project. */
  | "not-found"
  | "name-exists"
  /** The folder holds more than one project. */
  | "protected-path"
  | "operation-failed";

export type RefusedLifecycleAnswer = { ok: false; error: ProjectRefusal };
export type ProjectLifecycleAnswer = { ok: true; project: RegisteredProject } | RefusedLifecycleAnswer;
export type ProjectDeletionAnswer = { ok: true } | RefusedLifecycleAnswer;
