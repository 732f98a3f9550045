import { isWrittenText, parseJson, recordOf, recordsIn } from "@tessary/shared-contracts";
import type { FoundPage } from "./engine";

type Fields = Record<string, unknown>;

/** Nothing for a reply that is no JSON, or no record. */
export const parseReply = (text: string): Fields | undefined => recordOf(parseJson(text));

/** The first of the fields that says something. */
export function pickString(fields: Fields, ...names: string[]): string | undefined {
  return names.map((name) => fields[name]).find(isWrittenText);
}

/** Entries without a title or an address are left out. */
export function foundPages(
  entries: unknown,
  titleField: string,
  snippetOf: (entry: Fields) => string | undefined,
): FoundPage[] {
  return recordsIn(entries).flatMap((entry) => {
    const title = pickString(entry, titleField);
    const url = pickString(entry, "url");
    return title && url ? [{ title, url, snippet: snippetOf(entry) ?? "" }] : [];
  });
}
