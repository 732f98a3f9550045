import { isUtf8 } from "node:buffer";
import { decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import {
  errorMessage,
  isFilledText,
  isRecord,
  type ProjectDocument,
  projectDocumentSchema,
  withEpisodeChapters,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { keepValidParts } from "./keep-valid-parts";
import { repairMetaDefaults } from "./meta-repair";
import { hasMergeConflict, salvageYaml } from "./salvage";
import { findUnknownParts } from "./unknown-parts";
import { upgradeOldShapes } from "./upgrade-old-shapes";
import { readYaml } from "./yaml-text";

export type DocumentReading =
  /**
   * `damage` says why the document holds less than the text. `isMerged`: it has what both sides of a merge have added.
   * `unknownParts` names what only other versions know, or nobody:
   * the text's next version will be without it.
   */
  | { document: ProjectDocument; damage?: string; isMerged?: boolean; unknownParts?: string[] }
  /** The text may still be readable, and yet be no project document. */
  | { refusal: string; isReadable: boolean };

export type SoundReading = { document: ProjectDocument; unknownParts?: string[] };

/** Whether the document holds all that the text says. */
export const isSound = (reading: DocumentReading | undefined): reading is SoundReading =>
  reading !== undefined && "document" in reading && reading.damage === undefined;

/**
 * Some editors save in another encoding. Such a file counts as damaged, so that the original is kept: not every letter
 * need have survived.
 */
export function readDocumentFile(file: string): DocumentReading | undefined {
  const bytes = readRegularFileSync(file);
  if (isUtf8(bytes)) return readDocument(bytes.toString());
  const reading = readDocument(decodeFileToUtf8(bytes));
  if (!reading || "refusal" in reading) return reading;
  return { ...reading, damage: reading.damage ?? "The file is not in UTF-8" };
}

/** Reads the text of a project document of any version. Nothing when the text is empty or a single word. */
export function readDocument(text: string): DocumentReading | undefined {
  const { stored, damage } = readStored(text);
  if (damage !== undefined && !isRecord(stored)) return { refusal: damage, isReadable: false };
  if (typeof stored !== "object" || stored === null) return undefined;
  if (!isRecord(stored) || !isProjectDocument(stored)) return { refusal: faultsOf(stored), isReadable: true };

  const lostFromOldShapes = upgradeOldShapes(stored);
  const { document: valid, loss } = keepValidParts(stored);
  const document = withEpisodeChapters(valid);
  const losses = [damage, lostFromOldShapes, loss].filter((part) => part !== undefined);
  if (losses.length > 0) return { document, damage: losses.join("\n"), isMerged: hasMergeConflict(text) };
  return { document, unknownParts: findUnknownParts(stored, document) };
}

/** Of a text that cannot be read as a whole, all that still can. */
function readStored(text: string): { stored: unknown; damage?: string } {
  try {
    return { stored: readYaml(text) };
  } catch (error) {
    const stored = salvageYaml(text);
    if (stored) repairMetaDefaults(stored);
    return { stored, damage: errorMessage(error) };
  }
}

/** Other programs have files of this name too. */
function isProjectDocument({ meta }: Record<string, unknown>): boolean {
  return isRecord(meta) && (isFilledText(meta.id) || isFilledText(meta.name));
}

function faultsOf(stored: object): string {
  const { error } = projectDocumentSchema.safeParse(stored);
  return error ? z.prettifyError(error) : "";
}
