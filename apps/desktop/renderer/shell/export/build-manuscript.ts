import type { ExportFormat } from "./export-formats";
import type { Manuscript } from "./manuscript-worker";
import type { ManuscriptChapter } from "./markdown-manuscript";

/** To hand over a long novel at once would take longer than the author's next key may wait. */
const CHAPTERS_AT_ONCE = 200;

/** Beside the page: a long novel takes seconds, and the window has to go on. */
export function buildManuscript<Format extends ExportFormat>(
  format: Format,
  chapters: readonly ManuscriptChapter[],
): Promise<Manuscript<Format>> {
  const worker = new Worker(new URL("./manuscript-worker.ts", import.meta.url), { type: "module" });
  const built = new Promise<Manuscript<Format>>((resolve, reject) => {
    worker.onmessage = ({ data }) => resolve(data);
    worker.onerror = ({ message }) => reject(new Error(message || "The manuscript could not be put together"));
  });
  const handOver = async () => {
    for (let from = 0; from < chapters.length; from += CHAPTERS_AT_ONCE) {
      worker.postMessage(chapters.slice(from, from + CHAPTERS_AT_ONCE));
      await new Promise((resolve) => setTimeout(resolve));
    }
    worker.postMessage(format);
  };
  return Promise.all([built, handOver()])
    .then(([manuscript]) => manuscript)
    .finally(() => worker.terminate());
}
