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
 * The projects that are there now, with their present names and covers, most recently opened first. The former list only
 * counts while the main process cannot say which projects it knows. Never rejects.
 */
export async function currentProjects(
  desktop: BrimelDesktop,
  formerList: readonly ProjectRecord[],
): Promise<ProjectRecord[]> {
  const registered = await desktop.listRegisteredProjects().catch(() => null);
  const found: ProjectRecord[] = [];
  for (const project of registered?.map(toProjectMeta) ?? formerList) {
    // The shelf holds no more; an author with many projects need not wait for the others.
    if (found.length === MAX_RECENT) break;
    const exists = await pathExists(desktop, project.path);
    if (exists === undefined) found.push(project);
    else if (exists) found.push(await asStored(desktop, project));
  }
  return found;
}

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
const pathExists = (desktop: BrimelDesktop, path: string): Promise<boolean | undefined> =>
  desktop.pathExists(path).catch(() => undefined);
