import { basename, join } from "node:path";
import { decodeFileToUtf8, readRegularFile } from "@tessary/desktop-agent";
import {
  CARD_CRAFT_ID_PREFIX,
  errorMessage,
  MATERIAL_CRAFT_ID_PREFIX,
  trimmedUnlessBlank,
} from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import {
  documentTitle,
  nameOfMarkdownFile,
  namesIn,
  readMarkdownDocument,
} from "../../../story/story-index/markdown-document";
import { listMdFilesIn } from "../../../story/story-index/markdown-files";

/** A text about writing, as its file has it. */
export interface CraftDocument {
  /** Empty when neither the author nor the file gives it a name. Such a document is not indexed. */
  craftId: string;
  craftType: string;
  name: string;
  source: string | null;
  tags: string[];
  /** The author's own summary. */
  summary: string | undefined;
  body: string;
}

/** Shipped with the application, or the author's own. */
export type CraftDocumentKind = "bundled" | "user";

export interface ListedCraftDocument {
  filePath: string;
  craftId: string;
  sourceKind: CraftDocumentKind;
}

export interface CraftFolders {
  /** The author's own documents, and those that agents saved for them. */
  user: string;
  /** Missing when the application ships none. */
  bundled: string;
}

export function craftFolders(home: string, resourcesDir: string): CraftFolders {
  return { user: join(home, ".brimel", "craft-kb"), bundled: join(resourcesDir, "craft-kb") };
}

/** Throws when the file cannot be read. */
export async function readCraftDocument(filePath: string): Promise<CraftDocument> {
  return parseCraftMd(decodeFileToUtf8(await readRegularFile(filePath)), basename(filePath));
}

export function parseCraftMd(content: string, fileName: string): CraftDocument {
  const { frontMatter, body } = readMarkdownDocument(content);
  const craftId = trimmedUnlessBlank(frontMatter.id) ?? nameOfMarkdownFile(fileName);
  return {
    craftId,
    craftType: trimmedUnlessBlank(frontMatter.craft_type) ?? "uncategorized",
    name: documentTitle(body) ?? craftId,
    source: trimmedUnlessBlank(frontMatter.source) ?? null,
    tags: namesIn(frontMatter.tags),
    summary: trimmedUnlessBlank(frontMatter.summary),
    body,
  };
}

/** All craft documents, each id once. One of the author's takes the place of a shipped one. */
export async function listCraftMdFiles(folders: CraftFolders, log: Logger): Promise<ListedCraftDocument[]> {
  const listed = new Map<string, ListedCraftDocument>();
  for (const sourceKind of ["bundled", "user"] as const) {
    const folder = folders[sourceKind];
    const files = await listMdFilesIn(folder, folder, (unreadable, error) =>
      log.warn({ folder: unreadable, err: errorMessage(error) }, "craft: cannot read folder - skipping"),
    );
    for (const filePath of files) {
      const craftId = await safeReadAndParse(filePath, log);
      if (craftId === undefined) continue;
      const kept = listed.get(craftId);
      if (kept?.sourceKind === sourceKind) {
        log.warn(
          { craftId, kept: kept.filePath, dropped: filePath },
          "craft: duplicate craft id - dropping later file (rename or add frontmatter id)",
        );
      } else listed.set(craftId, { filePath, craftId, sourceKind });
    }
  }
  return [...listed.values()];
}

/** Undefined for a document that cannot be indexed. */
async function safeReadAndParse(filePath: string, log: Logger): Promise<string | undefined> {
  try {
    const { craftId } = await readCraftDocument(filePath);
    if (isCraftDocumentId(craftId)) return craftId;
    log.warn({ filePath, craftId }, "craft: doc has no craft id of its own - skipping");
  } catch (error) {
    log.warn({ filePath, err: errorMessage(error) }, "craft: cannot read file - skipping");
  }
  return undefined;
}

/** A document that called itself like a card or a passage would take that one's place in the index. */
export const isCraftDocumentId = (craftId: string): boolean =>
  craftId !== "" && !craftId.startsWith(CARD_CRAFT_ID_PREFIX) && !craftId.startsWith(MATERIAL_CRAFT_ID_PREFIX);
