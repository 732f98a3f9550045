import type { ExportFormat, Manuscript } from "./manuscript-worker";
import type { ManuscriptChapter } from "./markdown-manuscript";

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
  worker.postMessage({ format, chapters });
  return built.finally(() => worker.terminate());
}
