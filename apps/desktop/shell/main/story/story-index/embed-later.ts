import type { Logger } from "../../ground/logging/process-logger";

/** A little more than the rest that a silent provider gets, which would pass over everything once more. */
const FIRST_WAIT_MS = 61_000;
const LONGEST_WAIT_MS = 16 * FIRST_WAIT_MS;

/**
 * Takes up again what a silent provider left without vectors. `attempt` answers whether the provider was there; as long
 * as it is not, the waits grow.
 */
export function createLaterEmbedding(attempt: () => Promise<boolean>, log: Pick<Logger, "warn">) {
  let timer: NodeJS.Timeout | undefined;

  function tryIn(waitMs: number): void {
    clearTimeout(timer);
    timer = setTimeout(async () => {
      timer = undefined;
      const isAnswered = await attempt().catch((err) => {
        log.warn({ err }, "entries without vectors could not be taken up again");
        return true;
      });
      // A silence during the attempt has set a timer of its own.
      if (!isAnswered && !timer) tryIn(Math.min(waitMs * 2, LONGEST_WAIT_MS));
    }, waitMs);
    // Nobody waits for it at the end of the program.
    timer.unref();
  }

  return { noteSilence: () => tryIn(FIRST_WAIT_MS) };
}
