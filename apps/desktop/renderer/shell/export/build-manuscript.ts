import type { ManuscriptForm } from "./manuscript-worker";
import type { ManuscriptChapter } from "./markdown-manuscript";

/** Beside the page: a long novel takes seconds, and the window has to go on. */
export function buildManuscript(form: ManuscriptForm, chapters: readonly ManuscriptChapter[]): Promise<Blob> {
  const worker = new Worker(new URL("./manuscript-worker.ts", import.meta.url), { type: "module" });
  const built = new Promise<Blob>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<Blob>) => resolve(data);
    worker.onerror = ({ message }) => reject(new Error(message || "The manuscript could not be put together"));
  });
  worker.postMessage({ form, chapters });
  return built.finally(() => worker.terminate());
}
