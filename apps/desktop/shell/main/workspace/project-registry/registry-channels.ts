import { existsSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { setImmediate } from "node:timers/promises";
import { withholdPermissions } from "@tessary/desktop-agent";
import type { Dialogs } from "@tessary/desktop-host";
import { projectRegistrationInputSchema, type RegisteredProject } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { StoryDatabase } from "../../ground/database/connection";
import { copyKnowledge } from "../../ground/database/project-knowledge";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { isSafePath } from "../../ground/path-safety/containment";
import { isProjectRoot } from "../local-history/find-project-root";
import type { ProjectDocuments } from "../project-document/project-documents";
import type { ProjectRecord, ProjectRepository } from "./project-repository";
import { isRegisteredProject, noteDocument, toRegisteredProject } from "./verify-registration";

const touchedRegistrationSchema = projectRegistrationInputSchema.pick({ localFingerprint: true, coverImage: true });
const COVER_EXTENSIONS = ["png", "jpg", "jpeg", "webp", "gif", "bmp"];

export interface RegistryChannelsNeeds {
  dialogs: Pick<Dialogs, "pickFolder" | "pickFiles">;
  allowedPaths: AllowedPaths;
  projectDocuments: ProjectDocuments;
  projectRepository: ProjectRepository;
  database: Pick<StoryDatabase, "transaction">;
}

/** How pages find, register and open projects. */
export function registerProjectRegistryIpc(channels: DesktopChannels, needs: RegistryChannelsNeeds): void {
  const { dialogs, allowedPaths, projectDocuments, projectRepository, database } = needs;

  /**
   * A project that was moved outside the application keeps its number, also when something else lies in its former folder
   * by now. Where even the folder around that one is missing, a disk is not connected, and the number belongs to the
   * project on it.
   */
  const letGoOfFormerFolder = (projectId: string) => {
    const registered = projectRepository.getProjectById(projectId);
    if (!registered || isProjectRoot(registered.path)) return;
    const { path } = registered;
    // While the projects root is there, no disk is missing in it: a folder was renamed with the projects that it holds.
    const root = allowedPaths.getProjectsRoot();
    if (!existsSync(dirname(path)) && !(existsSync(root) && isSafePath(root, path))) return;
    projectRepository.archiveProject(registered.localFingerprint);
  };

  /** Without one that another computer has given to this project, and this one to another. */
  const numberOf = async (folder: string): Promise<string | undefined> => {
    const meta = projectDocuments.storedMeta(folder);
    if (meta) {
      const { documentId = meta.id } = projectRepository.getProjectById(meta.project_id ?? "") ?? {};
      return documentId === meta.id ? meta.project_id : undefined;
    }
    await projectDocuments.readAhead(folder);
    return projectDocuments.loadProject(folder)?.meta.project_id;
  };

  /** The project that another program has just copied to this folder. One that went its own way since knows other things. */
  const originalOf = (folder: string): ProjectRecord | undefined => {
    const meta = projectDocuments.storedMeta(folder);
    const original = projectRepository.getProjectById(meta?.project_id ?? "");
    const present = original && !original.deletedAt ? projectDocuments.storedMeta(original.path) : undefined;
    return present && present.id === meta?.id && present.version === meta.version ? original : undefined;
  };

  channels.answer("project:pick-directory", async () => {
    const folder = await dialogs.pickFolder({ title: "选择项目文件夹", startIn: allowedPaths.getProjectsRoot() });
    return folder === undefined ? null : allowedPaths.allowPath(folder);
  });

  channels.answer("project:pick-cover-image", async () => {
    const [image] = await dialogs.pickFiles({ extensions: COVER_EXTENSIONS });
    return image === undefined ? null : allowedPaths.allowPath(image);
  });

  channels.answer("project:ensure-registration", async (input) => {
    const { name, type, localFingerprint, path, coverImage, ...given } = projectRegistrationInputSchema.parse(input);
    const folder = resolve(localFingerprint);
    if (path && resolve(path) !== folder) throw new Error("Project fingerprint must match project path");
    allowedPaths.assertSafePath(localFingerprint);

    const known = projectRepository.getProject(folder);
    const isKnown = known && !known.deletedAt && (await isRegisteredProject(needs, folder, known));
    const projectId = isKnown ? known.projectId : given.projectId;
    // A number counts only when the folder's own document carries it.
    const ownId = projectId && (await numberOf(folder)) === projectId ? projectId : undefined;
    if (ownId) letGoOfFormerFolder(ownId);
    if (!isKnown) await withholdPermissions(folder);
    const registration = projectRepository.ensureProject({
      projectId: ownId,
      name,
      type,
      localFingerprint: folder,
      path: folder,
      coverImage: coverImage ?? undefined,
    });
    const original = known ? undefined : originalOf(folder);
    if (original && original.projectId !== registration.projectId) {
      database.transaction((db) => copyKnowledge(db, original.projectId, registration.projectId));
    }
    return { projectId: registration.projectId, name: registration.name, type: registration.type };
  });

  channels.answer("project:list-registered", async () => {
    const projects: RegisteredProject[] = [];
    for (const registration of projectRepository.listProjects()) {
      const folder = resolve(registration.path);
      try {
        if (!(await isRegisteredProject(needs, folder, registration))) continue;
      } catch {
        // A disk that is not connected, for example. The project is listed again once it can be read.
        continue;
      }
      projects.push({ ...toRegisteredProject(registration), path: allowedPaths.allowPath(folder) });
      await setImmediate();
    }
    return projects;
  });

  channels.answer("project:touch-registration", (input) => {
    const { localFingerprint, coverImage } = touchedRegistrationSchema.parse(input);
    const folder = resolve(localFingerprint);
    projectRepository.touchProject({ localFingerprint: folder, coverImage });
    noteDocument(projectRepository, projectRepository.getProject(folder), projectDocuments.storedMeta(folder));
  });
}
