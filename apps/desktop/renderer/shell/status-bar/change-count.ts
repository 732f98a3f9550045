import { type BrimelDesktop, errorMessage } from "@tessary/shared-contracts";

const POLL_MS = 30_000;

export interface ChangeCount {
  /** Everything is in a version now; an answer to an earlier question no longer counts. */
  versionSaved(): void;
  stop(): void;
}

/** Tells how many files of a project are in no version yet, now and every half minute. Nothing outside a repository. */
export function followChangeCount(
  desktop: Pick<BrimelDesktop, "gitIsRepo" | "gitStatusCount">,
  projectPath: string,
  show: (count: number) => void,
): ChangeCount {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isStopped = false;
  let versions = 0;

  // The next question follows the answer: on a slow disk they would pile up.
  async function ask() {
    const versionsBefore = versions;
    try {
      const count = await desktop.gitStatusCount(projectPath);
      if (!isStopped && versions === versionsBefore) show(count);
    } catch (error) {
      console.warn("[change-count]", errorMessage(error));
    }
    if (!isStopped) timer = setTimeout(ask, POLL_MS);
  }

  async function start() {
    const isRepository = await desktop.gitIsRepo(projectPath).catch(() => false);
    if (isRepository && !isStopped) await ask();
  }

  show(0);
  void start();
  return {
    versionSaved() {
      versions += 1;
      show(0);
    },
    stop() {
      isStopped = true;
      clearTimeout(timer);
    },
  };
}
