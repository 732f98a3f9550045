import { join, resolve } from "node:path";
import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import { type Material, normalizeMaterialText } from "@tessary/shared-contracts";
import { assertWithinProject, isSafePath } from "../../ground/path-safety/containment";
import { readSharedFile } from "../../ground/text-thread/shared-text";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { derivedRelPathFor, normalizeMaterialRelPath } from "./ingestion/source-path";
import type { Lane, LaneDescriptor } from "./lane";

export interface LanesNeeds {
  home: string;
  projectRepository: Pick<ProjectRepository, "getProject" | "getProjectById">;
}

export type Lanes = ReturnType<typeof createLanes>;

/** Finds the folders in which materials lie. A project that is not registered has none. */
export function createLanes({ home, projectRepository }: LanesNeeds) {
  const globalLane: Lane = { scope: "global", materialsRoot: join(home, ".brimel", "materials"), projectId: null };
  /** None where the folder of a project that somebody else has made is a link to other folders of the author's. */
  const projectLane = (projectId: string, projectDir: string): Lane | undefined => {
    const materialsRoot = join(resolve(projectDir), "materials");
    return isSafePath(projectDir, materialsRoot) ? { scope: "project", materialsRoot, projectId } : undefined;
  };
  return {
    getGlobalMaterialsRoot: (): string => globalLane.materialsRoot,

    resolveMaterialLane(lane: LaneDescriptor): Lane | undefined {
      if (lane.scope === "global") return globalLane;
      const project = lane.projectDir ? projectRepository.getProject(resolve(lane.projectDir)) : undefined;
      return project && projectLane(project.projectId, lane.projectDir);
    },

    resolveLaneForMaterial({ scope, projectId }: Pick<Material, "scope" | "projectId">): Lane | undefined {
      if (scope === "global") return globalLane;
      const project = projectId === null ? undefined : projectRepository.getProjectById(projectId);
      return project?.path ? projectLane(project.projectId, project.path) : undefined;
    },
  };
}

/** Tells the queues of one lane from those of others. */
export const laneKeyOf = ({ projectId }: Lane): string => (projectId === null ? "global" : `project:${projectId}`);

type Placed = Pick<Material, "scope" | "provenance">;

const PROJECT_PREFIX = "materials/";

/** Undefined for a record that names no place in its lane. */
export function relInMaterialsOfSourcePath({ scope, provenance: { sourcePath } }: Placed): string | undefined {
  if (scope === "global") return normalizeMaterialRelPath(sourcePath);
  return sourcePath.startsWith(PROJECT_PREFIX)
    ? normalizeMaterialRelPath(sourcePath.slice(PROJECT_PREFIX.length))
    : undefined;
}

export function derivedRelPathForMaterial(material: Placed): string | undefined {
  const relPath = relInMaterialsOfSourcePath(material);
  return relPath === undefined ? undefined : derivedRelPathFor(relPath);
}

/** What the library reads of a source. Undefined when it cannot be read, or a link leads out of the lane. */
export async function readDerivedText(lane: Lane, relPath: string): Promise<string | undefined> {
  const bytes = await readDerivedBytes(lane, relPath);
  return bytes && normalizeMaterialText(decodeFileToUtf8(bytes));
}

/** The same for the thread that works on long texts. */
export async function readDerivedBytes({ materialsRoot }: Lane, relPath: string): Promise<Buffer | undefined> {
  const file = join(materialsRoot, derivedRelPathFor(relPath));
  try {
    assertWithinProject(materialsRoot, file);
    return await readSharedFile(file);
  } catch {
    // Whoever needs the text says what its absence means.
    return undefined;
  }
}
