import { existsSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import {
  isRecord,
  type ProjectDocument,
  type ProjectMeta,
  type ProjectMetaInput,
  projectType,
  type StoredProjectMeta,
  textUnlessBlank,
  trimmedUnlessBlank,
} from "@tessary/shared-contracts";
import { createEmptyProjectDocument } from "./new-document";

/** Pages write some entries in their own way. */
const META_KEY_MAP: ReadonlyMap<string, keyof ProjectMeta> = new Map([
  ["name", "name"],
  ["type", "type"],
  ["logline", "logline"],
  ["synopsis", "synopsis"],
  ["genre", "genre"],
  ["theme", "theme"],
  ["tone", "tone"],
  ["writing_style", "writing_style"],
  ["writingStyle", "writing_style"],
  ["cover_image", "cover_image"],
  ["coverImage", "cover_image"],
  ["project_id", "project_id"],
  ["projectId", "project_id"],
]);

/** Answers a copy. What makes no valid meta is refused when the document is saved. */
export function applyMetaToDocument(document: ProjectDocument, input: ProjectMetaInput): ProjectDocument {
  const meta: Record<string, unknown> = { ...document.meta };
  for (const [name, value] of Object.entries(input)) {
    const key = META_KEY_MAP.get(name);
    if (key === undefined || value === undefined) continue;
    if (key === "name") meta.name = textUnlessBlank(value) ?? meta.name;
    else if (key === "type") meta.type = projectType.safeParse(value).data ?? meta.type;
    else if (value) meta[key] = value;
    else delete meta[key];
  }
  return withMeta(document, meta as ProjectMeta);
}

/** The idea of a new project is its name, and stays so under another one until the author has told theirs. */
export function withMeta(document: ProjectDocument, meta: ProjectMeta): ProjectDocument {
  const { creative_brief } = document;
  if (!creative_brief || creative_brief.rawRequirement.trim() !== document.meta.name.trim())
    return { ...document, meta };
  return { ...document, meta, creative_brief: { ...creative_brief, rawRequirement: meta.name } };
}

/** The author's first words about a project begin its creative brief; without any, its name does. */
export function seedCreativeBrief(
  document: ProjectDocument,
  { creativeBrief, name }: ProjectMetaInput,
): ProjectDocument {
  if (document.creative_brief || !isRecord(creativeBrief)) return document;
  const rawRequirement = creativeBrief.rawRequirement || trimmedUnlessBlank(name) || document.meta.name;
  return { ...document, creative_brief: { ...creativeBrief, rawRequirement } as ProjectDocument["creative_brief"] };
}

/** The document of a folder that has none yet. */
export function newDocumentFor(projectDir: string, { name, type }: ProjectMetaInput): ProjectDocument {
  return createEmptyProjectDocument(
    textUnlessBlank(name) ?? basename(resolve(projectDir)),
    type === "script" ? "script" : "novel",
  );
}

export function projectMetaToLegacyShape(meta: ProjectMeta, projectDir: string): StoredProjectMeta {
  const { writing_style, cover_image, project_id } = meta;
  return {
    ...meta,
    ...(writing_style !== undefined && { writingStyle: writing_style }),
    ...(cover_image !== undefined && { coverImage: presentCover(cover_image, projectDir) }),
    ...(project_id !== undefined && { projectId: project_id }),
  };
}

/** The path of a cover is that of another place once its project was moved, or has come from another computer. */
function presentCover(cover: string, projectDir: string): string {
  const name = cover.split(/[\\/]/).at(-1);
  const moved = name && join(projectDir, name);
  return moved && !existsSync(cover) && existsSync(moved) ? moved : cover;
}
