import { existsSync } from "node:fs";
import { realpath, rename, rm } from "node:fs/promises";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import git, { type PromiseFsClient } from "isomorphic-git";
import { BRIMEL_DIR } from "../local-history/local-history";
import { PROJECT_FILE } from "../project-document/document-store";
import { gitFiles } from "./git-files";

/** What every call of the git library is given. */
export interface Repository {
  fs: PromiseFsClient;
  /** The root of its working tree, which can lie above the project folder. */
  dir: string;
  /** What the library has read so far. It is kept for one operation, since others may change the repository. */
  cache: object;
}

/** Throws when neither the folder nor one above it is under version management. */
export async function getGitRoot(dir: string): Promise<string> {
  return git.findRoot({ fs: gitFiles, filepath: resolve(dir) });
}

export async function isGitRepo(dir: string): Promise<boolean> {
  return getGitRoot(dir).then(
    () => true,
    () => false,
  );
}

export const repositoryAt = (root: string): Repository => ({ fs: gitFiles, dir: root, cache: {} });

export async function openRepository(dir: string): Promise<Repository> {
  const root = await getGitRoot(dir);
  await refuseForeignVersions(root);
  return repositoryAt(root);
}

/** Further working trees of a repository have a file in its place that names the folder. */
export async function findGitFolder(root: string): Promise<string> {
  const usual = join(root, ".git");
  const pointer = String(await gitFiles.promises.readFile(usual).catch(() => ""));
  return pointer.startsWith("gitdir:") ? resolve(root, pointer.slice("gitdir:".length).trim()) : usual;
}

/** A received project can name the repository of another work, which would get its versions. */
async function refuseForeignVersions(root: string): Promise<void> {
  const folder = await realpath(await findGitFolder(root));
  const owner = dirname(folder);
  const isOwn = basename(folder).toLowerCase() !== ".git" || owner === (await realpath(root));
  if (isOwn || !existsSync(join(owner, PROJECT_FILE))) return;
  throw new Error(`这个项目的版本记录属于另一个文件夹里的作品：${owner}`);
}

export async function createRepository(folder: string): Promise<Repository> {
  const dir = resolve(folder);
  // Made under another name first: half a repository would count as one.
  const unfinished = join(dir, ".git-new");
  await rm(unfinished, { recursive: true, force: true });
  await git.init({ fs: gitFiles, dir, gitdir: unfinished, defaultBranch: "main" });
  await rename(unfinished, join(dir, ".git"));
  return repositoryAt(dir);
}

/** The project folder as the repository names it; empty when it is the repository's root. */
export function scopeOf({ dir }: Repository, projectDir: string): string {
  return relative(dir, resolve(projectDir)).replaceAll(sep, "/");
}

/** Whether it lies in a project's hidden folder. No version contains that: conversations and copies of texts go on. */
export function isSystemPath(path: string): boolean {
  return path.split("/").includes(BRIMEL_DIR);
}

/** The document that makes a folder a project. Without it the project would be gone from the window. */
export function documentOf(scope: string): string {
  return scope === "" ? PROJECT_FILE : `${scope}/${PROJECT_FILE}`;
}

export function isInScope(scope: string, path: string): boolean {
  return scope === "" || path === scope || path.startsWith(`${scope}/`);
}
