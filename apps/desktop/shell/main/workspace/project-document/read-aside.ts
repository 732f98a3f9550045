import type { TextThreads } from "../../ground/text-thread/text-threads";
import { freeze, keepFieldText } from "./checked-document";
import type { EncodedDocument } from "./encode-for-page";
import { addPortion } from "./portions";
import type { DocumentReading } from "./read-document";
import { type ReadDocumentAnswer, readDocumentJob } from "./read-document-job";

/**
 * Reads a document in a thread of its own, and takes it over in portions: the main process goes on with its other work.
 * `onForPage` hears before what a page gets of it. Rejects when the thread cannot run, as in a program that was built
 * without it.
 */
export async function readAside(
  textThreads: TextThreads,
  file: string,
  onForPage: (document: EncodedDocument) => void,
): Promise<{ reading: DocumentReading | undefined; isReadyToSave: Promise<void> }> {
  const answers = textThreads.answers(readDocumentJob, file);
  const whole: { reading?: DocumentReading } = {};
  for (let next = await answers.next(); !next.done && !("isWhole" in next.value); next = await answers.next()) {
    if ("items" in next.value) freeze(next.value.items);
    if ("forPage" in next.value) onForPage(next.value.forPage);
    else if ("place" in next.value) addPortion(whole, next.value);
  }
  const { reading } = whole;
  const { document = {} } = reading && "document" in reading ? reading : {};
  return { reading, isReadyToSave: keepFieldTexts(document, answers).catch(() => undefined) };
}

/** A field whose text is missing is written out when the document is saved, and everything else waits for that. */
async function keepFieldTexts(
  document: Record<string, object>,
  answers: AsyncIterable<ReadDocumentAnswer>,
): Promise<void> {
  for await (const answer of answers) {
    const value = "text" in answer ? document[answer.field] : undefined;
    if (value && "text" in answer) keepFieldText(value, answer.text);
  }
}
