import git from "isomorphic-git";
import { type Repository, scopeOf } from "./repository";

export interface VersionAuthor {
  name: string;
  email: string;
}

const AUTHOR: VersionAuthor = { name: "Tessary", email: "author@tessary.local" };

/**
 * Makes a version of what is staged of a project, and answers its id. In a repository that holds more, what somebody has
 * staged beside the project stays staged: it is theirs to record.
 */
export async function commitProject(
  repository: Repository,
  projectDir: string,
  message: string,
  author = AUTHOR,
): Promise<string> {
  const scope = scopeOf(repository, projectDir);
  const commit = (more?: { tree?: string; noUpdateBranch?: boolean }) =>
    git.commit({ ...repository, message, author, ...more });
  if (scope === "") return commit();

  // The library writes out the index only as a whole. This version is on no branch; git clears it away one day.
  const whole = await commit({ noUpdateBranch: true });
  const project = await whenFound(git.readTree({ ...repository, oid: whole, filepath: scope }));
  const tree = await withFolder(repository, await headOf(repository), scope.split("/"), project?.oid);
  return commit({ tree: tree ?? (await git.writeTree({ ...repository, tree: [] })) });
}

export function headOf(repository: Repository): Promise<string | undefined> {
  return whenFound(git.resolveRef({ ...repository, ref: "HEAD" }));
}

/** The tree with one folder in it replaced or, without a `folder`, taken out. Nothing when that leaves it empty. */
async function withFolder(
  repository: Repository,
  tree: string | undefined,
  [name = "", ...inner]: string[],
  folder: string | undefined,
): Promise<string | undefined> {
  const entries = tree === undefined ? [] : (await git.readTree({ ...repository, oid: tree })).tree;
  const present = entries.find(({ path }) => path === name);
  const oid = inner.length > 0 ? await withFolder(repository, present?.oid, inner, folder) : folder;
  const others = entries.filter((entry) => entry !== present);
  const next = oid === undefined ? others : [...others, { path: name, oid, mode: "040000", type: "tree" as const }];
  return next.length > 0 ? git.writeTree({ ...repository, tree: next }) : undefined;
}

export async function whenFound<Value>(answer: Promise<Value>): Promise<Value | undefined> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof git.Errors.NotFoundError) return undefined;
    throw error;
  }
}
