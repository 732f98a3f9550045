import { once } from "node:events";
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { freeze, keepFieldText } from "./checked-document";
import type { ThreadAnswer } from "./document-thread";
import { addPortion } from "./portions";
import type { DocumentReading } from "./read-document";

/** Lies beside the built main process. */
const threadFile = fileURLToPath(new URL("./document-thread.js", import.meta.url));

type Ask = () => Promise<ThreadAnswer | undefined>;

/**
 * Reads a document in a thread of its own, and takes it over in portions: the main process goes on with its other work.
 * Rejects when the thread cannot run, as in a program that was built without it.
 */
export async function readAside(file: string): Promise<DocumentReading | undefined> {
  const thread = new Worker(threadFile, { workerData: file });
  // The end of the application does not wait for it.
  thread.unref();
  const ask: Ask = async () => {
    thread.postMessage("next");
    const [answer] = await once(thread, "message");
    return answer;
  };
  const whole: { reading?: DocumentReading } = {};
  for (let answer = await ask(); answer && "place" in answer; answer = await ask()) {
    if ("items" in answer) freeze(answer.items);
    addPortion(whole, answer);
  }
  const { reading } = whole;
  const document = reading && "document" in reading ? reading.document : {};
  const end = () => thread.terminate();
  keepFieldTexts(document, ask).then(end, end);
  return reading;
}

/** Nobody waits for these either: a field whose text is missing is written out when the document is saved. */
async function keepFieldTexts(document: Record<string, object>, ask: Ask): Promise<void> {
  for (let answer = await ask(); answer && "text" in answer; answer = await ask()) {
    const value = document[answer.field];
    if (value) keepFieldText(value, answer.text);
  }
}
