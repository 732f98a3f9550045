import { compareFileNames, isFilledText, recordsIn } from "@tessary/shared-contracts";

export interface DocEntry {
  name: string;
  /** The name without its ending. */
  label: string;
}

export interface SettingDocs {
  entries: readonly DocEntry[];
  loading: boolean;
  loaded: boolean;
  /** There were documents at some time since the project was opened. */
  hadEntries: boolean;
}

export const settingDocsFolder = (projectPath: string): string => `${projectPath}/settings`;

/** The Markdown files of a listing, by name. */
export function extractDocEntries(listing: unknown): DocEntry[] {
  return recordsIn(listing)
    .filter(({ isDir }) => isDir !== true)
    .map(({ name }) => name)
    .filter((name) => isFilledText(name) && name.toLowerCase().endsWith(".md"))
    .map((name) => ({ name: String(name), label: String(name).slice(0, -".md".length) }))
    .sort((a, b) => compareFileNames(a.name, b.name));
}

/** An open tab stays when its last document goes; otherwise there is a tab only while there are documents. */
export function docsTab(stored: "cards" | "docs", docs: SettingDocs): { isShown: boolean; isActive: boolean } {
  const isDead = docs.loaded && !docs.loading && docs.entries.length === 0 && !docs.hadEntries;
  const isActive = stored === "docs" && !isDead;
  return { isShown: isActive || docs.entries.length > 0, isActive };
}
