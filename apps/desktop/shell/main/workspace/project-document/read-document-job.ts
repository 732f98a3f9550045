import type { TextJob } from "../../ground/text-thread/text-job";
import { writeField } from "./checked-document";
import { cutIntoPortions, type Portion } from "./portions";
import { readDocumentFile } from "./read-document";

/** After the last portion come the texts of the fields, for the saves that will not change them. */
export type ReadDocumentAnswer = Portion | { isWhole: true } | { field: string; text: Uint8Array };

/** Reads one long document, and hands it over portion by portion. */
export const readDocumentJob: TextJob<string, ReadDocumentAnswer> = {
  name: "read document",
  *answers(file) {
    const reading = readDocumentFile(file);
    yield* cutIntoPortions(reading, ["reading"]);
    yield { isWhole: true };
    if (!reading || !("document" in reading)) return;
    for (const [field, value] of Object.entries(reading.document)) yield { field, text: writeField(field, value) };
  },
};
