import { MATERIAL_CRAFT_ID_PREFIX, type Material } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { materialIdFor, materialSourcePath } from "./ingestion/source-path";
import type { Lane } from "./lane";

// Chapters count from 0 within a material, and passages from 0 within a chapter.

export const materialChapterRef = (materialId: string, chapterIndex: number): string =>
  `${materialId}.ch${chapterIndex}`;

/** In the story index. */
export const materialEntryId = (projectId: string, materialId: string, chapterIndex: number, chunkIndex: number) =>
  `${projectId}:${materialChapterRef(materialId, chapterIndex)}#c${chunkIndex}`;

/** In the craft index. */
export const materialChunkCraftId = (materialId: string, chapterIndex: number, chunkIndex: number): string =>
  `${MATERIAL_CRAFT_ID_PREFIX}${materialChapterRef(materialId, chapterIndex)}#c${chunkIndex}`;

export interface MaterialChunkPlace {
  materialId: string;
  chapterIndex: number;
  chunkIndex: number;
}

export function decodeMaterialChunkCraftId(craftId: string): MaterialChunkPlace | undefined {
  const [, materialId, chapter, chunk] = /^mat:(mat-[0-9a-f]{12})\.ch([0-9]+)#c([0-9]+)$/.exec(craftId) ?? [];
  return materialId === undefined
    ? undefined
    : { materialId, chapterIndex: Number(chapter), chunkIndex: Number(chunk) };
}

/**
 * The id of the source, whether or not it is registered. It keeps the one with which it was registered first, also where it
 * has been moved since or is away. The register is keyed over all projects, and a copied project has the same paths as its
 * original, so an id that another source holds is marked.
 */
export function materialIdAt(db: Database, { scope, projectId }: Lane, relPath: string): string {
  const path = materialSourcePath(scope, relPath);
  const marked = markedPath(path, projectId);
  const find = (condition: string, values: object): string | undefined =>
    db
      .prepare<object, string>(
        `SELECT material_id FROM tessary_material WHERE ${condition}
         UNION ALL SELECT material_id FROM tessary_missing_material WHERE ${condition}`,
      )
      .pluck()
      .get(values);
  const own = "scope = @scope AND project_id IS @projectId AND source_path IN (@path, @marked)";
  const known = find(own, { scope, projectId, path, marked });
  if (known !== undefined) return known;

  const isHeld = (materialId: string) => find("material_id = @materialId", { materialId }) !== undefined;
  let place = path;
  while (isHeld(materialIdFor(scope, place))) place = place === path ? marked : `${place}@`;
  return materialIdFor(scope, place);
}

/** The path under which the register keeps the material. */
export function storedSourcePath({
  materialId,
  scope,
  projectId,
  provenance,
}: Pick<Material, "materialId" | "scope" | "projectId"> & {
  provenance: Pick<Material["provenance"], "sourcePath">;
}): string {
  const { sourcePath } = provenance;
  return materialId === materialIdFor(scope, sourcePath) ? sourcePath : markedPath(sourcePath, projectId);
}

/** Where the register keeps a source whose plain path belongs to another project. */
export function markedPlace(sourcePath: string, projectId: string): { copyId: string; copyPath: string } {
  const copyPath = markedPath(sourcePath, projectId);
  return { copyId: materialIdFor("project", copyPath), copyPath };
}

const markedPath = (path: string, projectId: string | null): string => `${path}@${projectId}`;
