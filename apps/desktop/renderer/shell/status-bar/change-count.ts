import { type BrimelDesktop, errorMessage } from "@tessary/shared-contracts";

const POLL_MS = 30_000;

/**
 * Tells how many files of a project are in no version yet: now, whenever its versions change, and every half minute. None
 * are outside a repository. The returned function ends it.
 */
export function followChangeCount(
  desktop: Pick<BrimelDesktop, "gitIsRepo" | "gitStatusCount" | "onToolEvent">,
  projectPath: string,
  show: (count: number) => void,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isStopped = false;
  let isAsking = false;
  /** What was counted before the last change says nothing any more. */
  let historyChanges = 0;

  // The next question follows the answer: on a slow disk they would pile up.
  async function ask() {
    clearTimeout(timer);
    isAsking = true;
    const known = historyChanges;
    try {
      const count = (await desktop.gitIsRepo(projectPath)) ? await desktop.gitStatusCount(projectPath) : 0;
      if (!isStopped && known === historyChanges) show(count);
    } catch (error) {
      console.warn("[change-count]", errorMessage(error));
    }
    isAsking = false;
    if (isStopped) return;
    if (known === historyChanges) timer = setTimeout(ask, POLL_MS);
    else void ask();
  }

  const stopHearing = desktop.onToolEvent(({ type }) => {
    if (type !== "git:changed") return;
    historyChanges++;
    if (!isAsking) void ask();
  });
  show(0);
  void ask();
  return () => {
    isStopped = true;
    clearTimeout(timer);
    stopHearing();
  };
}
