import { MAX_BG_PER_PROJECT, normalizeProjectKey } from "@tessary/desktop-agent";

/** Who works in a project right now. */
export interface ProjectRunLease {
  /** The session at work, or the id that a chapter run gave itself. */
  sessionId: string;
  /** As the holder wrote it. */
  projectPath: string;
}

/** What is granted is given back by calling `release`, of which only the first call counts. */
export type ProjectRunAnswer = { ok: true; release: () => void } | { ok: false; held: ProjectRunLease };
export type BgRunAnswer =
  | { ok: true; release: () => void }
  | { ok: false; code: "bg_capacity"; runningCount: number; cap: number; projectPath: string };

export type ProjectRunLeases = ReturnType<typeof createProjectRunLeases>;

/**
 * One holder at a time works in a project: a turn of the author's, a skill, a compaction or a chapter run. Background
 * children neither hold the project nor wait for it; they are counted beside it, up to their own limit.
 */
export function createProjectRunLeases() {
  const leases = new Map<string, ProjectRunLease & { holds: number }>();
  /** By project, then by child session: how often the child is counted. */
  const backgroundRuns = new Map<string, Map<string, number>>();

  function releaseBgRun(projectPath: string, childSessionId: string): void {
    const project = normalizeProjectKey(projectPath);
    const children = backgroundRuns.get(project);
    const count = children?.get(childSessionId) ?? 0;
    if (count > 1) children?.set(childSessionId, count - 1);
    else children?.delete(childSessionId);
    if (children?.size === 0) backgroundRuns.delete(project);
  }

  return {
    /**
     * The same holder may enter again: its second message then reaches the run that refuses it by name. Without a
     * project there is nothing to hold.
     */
    acquireProjectRun(projectPath: string | undefined, sessionId: string): ProjectRunAnswer {
      if (!projectPath) return { ok: true, release: noopRelease };
      const project = normalizeProjectKey(projectPath);
      const lease = leases.get(project) ?? { sessionId, projectPath, holds: 0 };
      if (lease.sessionId !== sessionId) {
        return { ok: false, held: { sessionId: lease.sessionId, projectPath: lease.projectPath } };
      }
      lease.holds++;
      leases.set(project, lease);
      const release = once(() => {
        lease.holds--;
        if (lease.holds === 0) leases.delete(project);
      });
      return { ok: true, release };
    },

    acquireBgRun(projectPath: string, childSessionId: string): BgRunAnswer {
      const project = normalizeProjectKey(projectPath);
      const children = backgroundRuns.get(project) ?? new Map<string, number>();
      const count = children.get(childSessionId) ?? 0;
      if (count === 0 && children.size >= MAX_BG_PER_PROJECT) {
        return { ok: false, code: "bg_capacity", runningCount: children.size, cap: MAX_BG_PER_PROJECT, projectPath };
      }
      backgroundRuns.set(project, children.set(childSessionId, count + 1));
      return { ok: true, release: once(() => releaseBgRun(projectPath, childSessionId)) };
    },

    releaseBgRun,
  };
}

function noopRelease(): void {
  // Nothing was taken.
}

function once(release: () => void): () => void {
  let isDone = false;
  return () => {
    if (isDone) return;
    isDone = true;
    release();
  };
}
