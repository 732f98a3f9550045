import { normalizeProjectKey } from "@tessary/desktop-agent";

/** Long work of a page's request that would write into its project at the end. Deleting the project stops it. */
export function createProjectWork() {
  const stops = new Map<string, Set<AbortController>>();

  return {
    /** Whoever works here changes nothing in the project once `stop` has fired. */
    async whileProjectStands<Result>(
      projectPath: string,
      work: (stop: AbortController) => Promise<Result>,
    ): Promise<Result> {
      const project = normalizeProjectKey(projectPath);
      const stop = new AbortController();
      stops.set(project, (stops.get(project) ?? new Set()).add(stop));
      try {
        return await work(stop);
      } finally {
        const others = stops.get(project);
        others?.delete(stop);
        if (others?.size === 0) stops.delete(project);
      }
    },

    /** Answers how many have not ended yet. */
    stopProjectWork(projectPath: string): number {
      const atWork = stops.get(normalizeProjectKey(projectPath));
      for (const stop of atWork ?? []) stop.abort();
      return atWork?.size ?? 0;
    },
  };
}
