import { isUtf8 } from "node:buffer";
import { readFileSync } from "node:fs";
import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import { errorMessage, isRecord, type ProjectDocument, projectDocumentSchema } from "@tessary/shared-contracts";
import { z } from "zod";
import { normalizeMetaTimestamp, repairMetaDefaults } from "./meta-repair";
import { salvageYamlPrefix } from "./salvage";
import { upgradeOldShapes } from "./upgrade-old-shapes";
import { readYaml } from "./yaml-text";

export type DocumentReading =
  /** `damage` says why the document holds less than the text. */
  | { document: ProjectDocument; damage?: string }
  /** The text may still be readable, and yet be no project document. */
  | { refusal: string; isReadable: boolean };

/**
 * Some editors save in another encoding. Such a file counts as damaged, so that the original is kept: not every letter
 * need have survived.
 */
export function readDocumentFile(file: string): DocumentReading | undefined {
  const bytes = readFileSync(file);
  if (isUtf8(bytes)) return readDocument(bytes.toString());
  const reading = readDocument(decodeFileToUtf8(bytes));
  if (!reading || "refusal" in reading) return reading;
  return { ...reading, damage: reading.damage ?? "The file is not in UTF-8" };
}

/** Reads the text of a project document of any version. Nothing when the text is empty or a single word. */
export function readDocument(text: string): DocumentReading | undefined {
  let value: unknown;
  try {
    value = readYaml(text);
  } catch (error) {
    return readDamagedDocument(text, errorMessage(error));
  }
  if (typeof value !== "object" || value === null) return undefined;
  const damage = bringUpToDate(value);
  const checked = projectDocumentSchema.safeParse(value);
  if (checked.success) return { document: checked.data, damage };
  // A stored document ends with a line break. One without was cut off, which can leave a readable text behind.
  const wasCutOff = isRecord(value) && !text.endsWith("\n");
  return wasCutOff ? readDamagedDocument(text, z.prettifyError(checked.error)) : refusalOf(checked.error);
}

/** The readable part of a text mostly ends within an entry. What that entry lacks must not cost the whole document. */
function readDamagedDocument(text: string, damage: string): DocumentReading {
  const salvage = salvageYamlPrefix(text);
  if (!salvage) return { refusal: damage, isReadable: false };
  const unfinished = findUnfinishedEntries(salvage);
  repairMetaDefaults(salvage);
  bringUpToDate(salvage);

  const checked = projectDocumentSchema.safeParse(salvage);
  if (checked.success) return { document: checked.data, damage };
  for (const { holder, key } of unfinished) {
    if (Array.isArray(holder)) holder.pop();
    else Reflect.deleteProperty(holder, key);
    const shorter = projectDocumentSchema.safeParse(salvage);
    if (shorter.success) return { document: shorter.data, damage };
  }
  return refusalOf(checked.error);
}

/** The entries that a text was in the middle of when it ended, innermost first. */
function findUnfinishedEntries(document: object): { holder: object; key: string }[] {
  const entries: { holder: object; key: string }[] = [];
  let holder: unknown = document;
  while (typeof holder === "object" && holder !== null) {
    const [key, value] = Object.entries(holder).at(-1) ?? [];
    if (key === undefined) break;
    entries.unshift({ holder, key });
    holder = value;
  }
  return entries;
}

/** Answers what of an older document was lost on the way. */
function bringUpToDate(document: object): string | undefined {
  if (!isRecord(document)) return undefined;
  const loss = upgradeOldShapes(document);
  const { meta } = document;
  if (isRecord(meta)) {
    meta.created_at = normalizeMetaTimestamp(meta.created_at);
    meta.updated_at = normalizeMetaTimestamp(meta.updated_at);
  }
  return loss;
}

function refusalOf(error: z.ZodError): DocumentReading {
  return { refusal: z.prettifyError(error), isReadable: true };
}
