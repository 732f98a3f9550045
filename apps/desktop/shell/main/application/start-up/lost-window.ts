import type { ApplicationOptions } from "./application";
import { endFailedStart } from "./failed-start";

const PAUSE_MS = 60_000;

/** Opens the window again after its browser has died under it. One that dies again at once is given up. */
export function createWindowRecovery(
  options: Pick<ApplicationOptions, "platform" | "smokeMode" | "log">,
  createWindow: () => Promise<void>,
): () => void {
  let lastTime = Number.NEGATIVE_INFINITY;
  const giveUp = (reason: string) => {
    options.log.fatal({ reason }, "the window cannot be opened again");
    endFailedStart(options, reason);
  };
  return () => {
    options.log.error("the window's browser has ended unexpectedly");
    const now = performance.now();
    if (now - lastTime < PAUSE_MS) return giveUp("窗口所用的浏览器接连意外退出。");
    lastTime = now;
    createWindow().catch((error) => giveUp(error instanceof Error ? error.message : String(error)));
  };
}
