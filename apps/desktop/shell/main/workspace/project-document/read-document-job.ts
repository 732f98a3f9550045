import type { TextJob } from "../../ground/text-thread/text-job";
import { writeField } from "./checked-document";
import { type EncodedDocument, encodeForPage } from "./encode-for-page";
import { cutIntoPortions, type Portion } from "./portions";
import { readDocumentFile } from "./read-document";

/**
 * First, for a sound document, what a page gets of it. After the last portion come the texts of the fields, for the saves
 * that will not change them.
 */
export type ReadDocumentAnswer =
  | { forPage: EncodedDocument }
  | Portion
  | { isWhole: true }
  | { field: string; text: Uint8Array };

/** Reads one long document, and hands it over portion by portion. */
export const readDocumentJob: TextJob<string, ReadDocumentAnswer> = {
  name: "read document",
  *answers(file) {
    const reading = readDocumentFile(file);
    const { document, damage } = reading && "document" in reading ? reading : {};
    if (document && damage === undefined) yield { forPage: encodeForPage(document) };
    yield* cutIntoPortions(reading, ["reading"]);
    yield { isWhole: true };
    for (const [field, value] of Object.entries(document ?? {})) yield { field, text: writeField(field, value) };
  },
};
