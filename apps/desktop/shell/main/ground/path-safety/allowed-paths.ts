import { resolve } from "node:path";
import { containsRealPath, isSafePath, realResolve } from "./containment";

export type CreateParent = { ok: true; dir: string } | { ok: false; reason: string };

export type AllowedPaths = ReturnType<typeof createAllowedPaths>;

/**
 * The folders in which pages and agents may name files: the projects root, and whatever the author has picked or
 * opened since the start. Nothing of it is stored.
 */
export function createAllowedPaths(home: string) {
  let projectsRoot = resolve(home, "Documents", "Tessary");
  const roots = new Set([projectsRoot]);

  return {
    initProjectsRoot(documents: string): void {
      const root = resolve(documents, "Tessary");
      if (root === projectsRoot) return;
      roots.delete(projectsRoot);
      roots.add(root);
      projectsRoot = root;
    },

    getProjectsRoot: () => projectsRoot,

    /** The folder in which a new project's folder is made. */
    resolveCreateParent(parentDir?: string): CreateParent {
      if (!parentDir) return { ok: true, dir: projectsRoot };
      if (isSafePath(projectsRoot, parentDir)) return { ok: true, dir: parentDir };
      const reason = `Chosen location is outside the projects root — pick a folder inside: ${projectsRoot}`;
      return { ok: false, reason };
    },

    /** Answers the path in the form that the pages are to use from now on. */
    allowPath(target: string): string {
      const resolved = resolve(target);
      roots.add(resolved);
      return resolved;
    },

    /** The projects root always stays allowed. */
    revokePath(target: string): void {
      const resolved = resolve(target);
      if (resolved !== projectsRoot) roots.delete(resolved);
    },

    assertSafePath(target: string): void {
      const realTarget = realResolve(target);
      for (const root of roots) if (containsRealPath(root, realTarget)) return;
      throw new Error(`Path outside allowed scope: ${resolve(target)}`);
    },
  };
}
