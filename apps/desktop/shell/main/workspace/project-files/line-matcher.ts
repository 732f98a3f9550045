import { once } from "node:events";
import { Worker } from "node:worker_threads";

const TIME_LIMIT_MS = 10_000;

export interface MatchingLine {
  /** Counted from 1. */
  line: number;
  text: string;
}

/** Plain JavaScript, since a thread does not start from our sources. */
const THREAD = `
const { parentPort, workerData } = require("node:worker_threads");
const expression = new RegExp(workerData.source, workerData.flags);
parentPort.on("message", ({ text, most }) => {
  const found = [];
  const lines = text.split("\\n");
  for (let at = 0; at < lines.length && found.length < most; at++) {
    if (expression.test(lines[at])) found.push({ line: at + 1, text: lines[at].trim() });
  }
  parentPort.postMessage(found);
});`;

/**
 * Tries an expression of the author or of a model on the lines of texts. Some expressions take years on a single long
 * line, so this happens in a thread of its own, which ends after ten seconds.
 */
export function startLineMatcher({ source, flags }: RegExp) {
  const thread = new Worker(THREAD, { eval: true, workerData: { source, flags } });
  const limit = AbortSignal.timeout(TIME_LIMIT_MS);
  return {
    /** The first `most` lines that match. One text at a time. */
    async matchingLines(text: string, most: number): Promise<MatchingLine[]> {
      thread.postMessage({ text, most });
      try {
        const [found] = await once(thread, "message", { signal: limit });
        return found;
      } catch (error) {
        throw limit.aborted ? new Error("search: timed out") : error;
      }
    },
    stop: (): Promise<number> => thread.terminate(),
  };
}
