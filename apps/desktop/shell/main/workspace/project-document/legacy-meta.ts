import { existsSync, rmSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { readRegularFileSync } from "@tessary/desktop-agent";
import {
  isRecord,
  type ProjectDocument,
  type ProjectMeta,
  type ProjectType,
  projectType,
  textUnlessBlank,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { createEmptyProjectDocument } from "./new-document";

/** What a project folder held before there was a project document. */
export const LEGACY_META_FILE = "project.json";

const META_STRING_FIELDS = ["logline", "synopsis", "genre", "theme", "writing_style", "tone"] as const;

export interface LegacyMeta {
  name?: string;
  type?: ProjectType;
  extra: Partial<ProjectMeta>;
}

/** Nothing when the file is missing or cannot be read. */
export function readLegacyMeta(projectDir: string): LegacyMeta | undefined {
  let stored: unknown;
  try {
    stored = JSON.parse(readRegularFileSync(join(projectDir, LEGACY_META_FILE)).toString());
  } catch {
    return undefined;
  }
  if (!isRecord(stored)) return undefined;

  const texts = { ...stored, cover_image: stored.coverImage, project_id: stored.projectId };
  const type = projectType.safeParse(stored.type).data;
  return {
    ...filledTexts(stored, ["name"]),
    ...(type && { type }),
    extra: filledTexts(texts, [...META_STRING_FIELDS, "cover_image", "project_id"]),
  };
}

/** A new document for a folder that has none yet. It is not saved. */
export function bootstrapProjectFromMeta(projectDir: string): ProjectDocument {
  const { name = basename(resolve(projectDir)), type, extra } = readLegacyMeta(projectDir) ?? { extra: {} };
  return createEmptyProjectDocument(name, type, extra);
}

/** The document with what the former file tells beyond it. Once that is saved, the file goes. */
export function takeInLegacyMeta(
  projectDir: string,
  document: ProjectDocument | null,
  save: (document: ProjectDocument) => ProjectDocument,
  log: Logger,
): ProjectDocument | null {
  const legacyFile = join(projectDir, LEGACY_META_FILE);
  if (!existsSync(legacyFile)) return document;
  const legacy = readLegacyMeta(projectDir);
  // A file that cannot be read has nothing to add, and stays for the author to look at.
  if (!legacy && document) return document;

  const whole = document ? withLegacyMeta(document, legacy?.extra) : bootstrapProjectFromMeta(projectDir);
  const saved = whole === document ? document : save(whole);
  if (legacy) {
    try {
      rmSync(legacyFile);
    } catch (err) {
      log.debug({ projectDir, err }, "legacy project file stays");
    }
  }
  return saved;
}

/** The same document when it has all of that already. */
function withLegacyMeta(document: ProjectDocument, legacy: Partial<ProjectMeta> = {}): ProjectDocument {
  const isKnown = Object.keys(legacy).every((key) => key in document.meta);
  return isKnown ? document : { ...document, meta: { ...legacy, ...document.meta } };
}

function filledTexts<Key extends string>(holder: Record<string, unknown>, keys: readonly Key[]) {
  const filled: Partial<Record<Key, string>> = {};
  for (const key of keys) {
    const text = textUnlessBlank(holder[key]);
    if (text !== undefined) filled[key] = text;
  }
  return filled;
}
