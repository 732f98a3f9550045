import type { BrimelDesktop, StoredProjectMeta } from "@tessary/shared-contracts";
import type { ProjectRecord } from "../../store/project/project-record";
import { MAX_RECENT } from "../../store/project/recent-projects";

/** What the shelf shows of a project; a registered one carries more. */
export const toProjectMeta = ({ projectId, name, path, type, coverImage }: ProjectRecord): ProjectRecord => ({
  projectId,
  name,
  path,
  type,
  coverImage,
});

/**
 * The projects that are there now, with their present names and covers, most recently opened first. Behind them stand those
 * of the former list whose folder is gone: another program may have moved it, or its disk is not connected. Never rejects.
 */
export async function currentProjects(
  desktop: BrimelDesktop,
  formerList: readonly ProjectRecord[],
): Promise<ProjectRecord[]> {
  const registered = await desktop.listRegisteredProjects().catch(() => null);
  const listed = registered?.map(toProjectMeta) ?? [];
  const unlisted = formerList.filter((former) => !listed.some((project) => isSameProject(project, former)));
  const found: ProjectRecord[] = [];
  const missing: ProjectRecord[] = [];
  for (const project of [...unlisted, ...listed]) {
    // The shelf holds no more; an author with many projects need not wait for the others.
    if (found.length + missing.length === MAX_RECENT) break;
    const exists = await pathExists(desktop, project.path);
    if (exists) found.push(await asStored(desktop, project));
    else if (exists === undefined && !registered) found.push(project);
    else missing.push({ ...toProjectMeta(project), coverImage: undefined, missing: true });
  }
  return [...found, ...missing];
}

const isSameProject = (one: ProjectRecord, other: ProjectRecord) =>
  one.path === other.path || (one.projectId !== undefined && one.projectId === other.projectId);

async function asStored(desktop: BrimelDesktop, project: ProjectRecord): Promise<ProjectRecord> {
  const meta: Partial<StoredProjectMeta> = (await desktop.loadProjectMeta(project.path).catch(() => null)) ?? {};
  const coverImage = meta.coverImage ?? project.coverImage;
  return {
    projectId: meta.projectId ?? project.projectId,
    name: meta.name?.trim() ? meta.name : project.name,
    path: project.path,
    type: meta.type ?? project.type,
    coverImage: coverImage && (await pathExists(desktop, coverImage)) ? coverImage : undefined,
  };
}

/** Undefined when the question failed, as it does for a folder that the main process may not look into. */
export const pathExists = (desktop: BrimelDesktop, path: string): Promise<boolean | undefined> =>
  desktop.pathExists(path).catch(() => undefined);
