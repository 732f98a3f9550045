import { parentPort, workerData } from "node:worker_threads";
import { writeField } from "./checked-document";
import { cutIntoPortions, type Portion } from "./portions";
import { readDocumentFile } from "./read-document";

// A program of its own beside the main process: it reads one long document, and hands it over portion by portion.

/** After the last portion come the texts of the fields, for the saves that will not change them. */
export type ThreadAnswer = Portion | { isWhole: true } | { field: string; text: Uint8Array };

function* answers(): Generator<ThreadAnswer> {
  const reading = readDocumentFile(workerData);
  yield* cutIntoPortions(reading, ["reading"]);
  yield { isWhole: true };
  if (!reading || !("document" in reading)) return;
  for (const [field, value] of Object.entries(reading.document)) yield { field, text: writeField(field, value) };
}

const remaining = answers();
parentPort?.on("message", () => parentPort?.postMessage(remaining.next().value));
