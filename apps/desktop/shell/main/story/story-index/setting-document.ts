import { basename, join } from "node:path";
import { decodeFileToUtf8, readRegularFile } from "@tessary/desktop-agent";
import { trimmedUnlessBlank } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { documentTitle, nameOfMarkdownFile, namesIn, readMarkdownDocument } from "./markdown-document";
import { listMdFilesIn } from "./markdown-files";

const DEFAULT_SETTING_TYPE = "uncategorized";

/** One text about the world of the story, as its file has it. */
export interface SettingDocument {
  /** Empty when neither the author nor the file gives it a name. Such a document is not indexed. */
  settingId: string;
  type: string;
  name: string;
  /** The author's own summary. */
  summary?: string;
  /** Cards that the document is about, by whatever the author calls them. */
  linkedEntities: string[];
  body: string;
}

export interface ListedSettingDocument {
  settingId: string;
  filePath: string;
}

export async function readSettingDocument(filePath: string): Promise<SettingDocument> {
  return parseSettingMd(decodeFileToUtf8(await readRegularFile(filePath)), basename(filePath));
}

export function parseSettingMd(content: string, fileName: string): SettingDocument {
  const { frontMatter, body } = readMarkdownDocument(content);
  const settingId = trimmedUnlessBlank(frontMatter.id) ?? nameOfMarkdownFile(fileName);
  return {
    settingId,
    type: trimmedUnlessBlank(frontMatter.type) ?? DEFAULT_SETTING_TYPE,
    name: documentTitle(body) ?? settingId,
    summary: trimmedUnlessBlank(frontMatter.summary),
    linkedEntities: namesIn(frontMatter.linked_entities),
    body,
  };
}

/** The setting documents of a project, each id once. */
export async function listSettingMdFiles(projectDir: string, log: Logger): Promise<ListedSettingDocument[]> {
  const files = await listMdFilesIn(projectDir, join(projectDir, "settings"), (folder, err) =>
    log.warn({ folder, err }, "setting_md: cannot read settings directory - skipping"),
  );
  const listed = new Map<string, string>();
  for (const filePath of files) {
    const settingId = await safeReadAndParse(filePath, log);
    if (settingId === undefined) continue;
    const kept = listed.get(settingId);
    if (kept === undefined) listed.set(settingId, filePath);
    else {
      log.warn(
        { settingId, kept, dropped: filePath },
        "setting_md: duplicate settingId in project - dropping later file (rename or add frontmatter id)",
      );
    }
  }
  return [...listed].map(([settingId, filePath]) => ({ settingId, filePath }));
}

async function safeReadAndParse(filePath: string, log: Logger): Promise<string | undefined> {
  try {
    const { settingId } = await readSettingDocument(filePath);
    if (settingId !== "") return settingId;
    log.warn(
      { filePath },
      "setting_md: doc derives to an empty settingId (filename + frontmatter id both empty) - skipping",
    );
  } catch (err) {
    log.warn({ filePath, err }, "setting_md: cannot parse file - skipping");
  }
  return undefined;
}
