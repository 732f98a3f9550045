import { existsSync } from "node:fs";
import { join } from "node:path";
import type { CredentialCipher } from "@tessary/desktop-host";
import {
  DEFAULT_SEARCH_CONFIG,
  flatText,
  type ResearchConfigSave,
  researchConfigSaveSchema,
  type SearchConfig,
  searchConfigSchema,
} from "@tessary/shared-contracts";
import { type FlatLines, givenText, type NewFlatLines, readFlatFile, writeFlatFile } from "../../../ground/flat-file";
import type { Logger } from "../../../ground/logging/process-logger";
import { createKeyProtection } from "../../../models/model-settings/key-protection";
import { getModelDir } from "../../../models/model-settings/model-folder";

const KEY_FIELDS = ["tavilyApiKey", "bochaApiKey", "anysearchApiKey"] as const;

export interface SearchSettingsNeeds {
  home: string;
  credentials: CredentialCipher;
  log: Logger;
}

export type SearchSettings = ReturnType<typeof createSearchSettings>;

/** Which engines are asked, the author's own search instances and wikis, and the keys of the services that want one. */
export function createSearchSettings({ home, credentials, log }: SearchSettingsNeeds) {
  const path = join(getModelDir(home), "search-config.yaml");
  const protection = createKeyProtection(credentials, log);
  const readLines = (): FlatLines => (existsSync(path) ? readFlatFile(path) : new Map());

  /** A key that cannot be opened now stands in it as it is stored: ask `readConfigToSearch` for those to send. */
  const readSearchConfig = (): SearchConfig => {
    try {
      const lines = readLines();
      const probe = lines.get("searxngLocalhostProbe");
      const keys = KEY_FIELDS.map((field) => [
        field,
        protection.apiKeyOf(field, givenText(lines, field) ?? "") || undefined,
      ]);
      return searchConfigSchema.parse({
        engineOrder: readIndexedStrings(lines, "engineOrder"),
        searxngUrls: readIndexedStrings(lines, "searxngUrls"),
        searxngLocalhostProbe: typeof probe === "boolean" ? probe : undefined,
        wikiSitesOverrides: readWikiSiteOverrides(lines),
        ...Object.fromEntries(keys),
      });
    } catch {
      return { ...DEFAULT_SEARCH_CONFIG };
    }
  };

  return {
    path,
    readSearchConfig,

    /** With the keys that can be used now. */
    async readConfigToSearch(): Promise<SearchConfig> {
      await credentials.prepare();
      const config = readSearchConfig();
      for (const field of KEY_FIELDS) {
        if (!protection.credentialProblem(config[field])) continue;
        log.warn({ field }, "web search: the stored key cannot be opened now — searching without it");
        delete config[field];
      }
      return config;
    },

    /** Throws for settings that make no sense, and changes nothing then. */
    async writeSearchConfig(given: ResearchConfigSave["search"]): Promise<void> {
      const search = researchConfigSaveSchema.shape.search.parse(given);
      await credentials.prepare();
      // From the file's own lines: one bad field elsewhere in it would make all keys look as if there were none.
      const former = readLines();
      const lines = settingLines(search);
      for (const field of KEY_FIELDS) {
        const entered = search[field];
        if (entered === null) continue;
        const form = protection.storedFormOf(field, entered?.trim() ?? "", givenText(former, field) ?? "");
        if (form) lines.set(field, flatText(form));
      }
      writeFlatFile(path, lines);
      protection.holdOnlyFor(new Set(KEY_FIELDS.filter((field) => search[field] !== null)));
    },
  };
}

function settingLines(search: ResearchConfigSave["search"]): NewFlatLines {
  const lines: NewFlatLines = new Map([["searxngLocalhostProbe", search.searxngLocalhostProbe]]);
  for (const list of ["engineOrder", "searxngUrls"] as const)
    for (const [index, text] of search[list]?.entries() ?? []) lines.set(`${list}.${index}`, flatText(text));
  for (const [index, site] of search.wikiSitesOverrides?.entries() ?? []) {
    for (const field of ["id", "name", "apiBaseUrl", "searchKind"] as const)
      lines.set(`wikiSites.${index}.${field}`, flatText(site[field]));
    if (site.fulltextOnMirror) lines.set(`wikiSites.${index}.fulltextOnMirror`, true);
  }
  return lines;
}

/** Blank entries are skipped. The first one that is missing ends the list. */
function readIndexedStrings(lines: FlatLines, list: string): string[] | undefined {
  const texts: string[] = [];
  for (let index = 0; ; index++) {
    const text = lines.get(`${list}.${index}`);
    if (typeof text !== "string") return texts.length > 0 ? texts : undefined;
    if (text.trim()) texts.push(text.trim());
  }
}

/** The first site that is not complete ends the list. */
function readWikiSiteOverrides(lines: FlatLines): unknown[] | undefined {
  const sites: unknown[] = [];
  for (let index = 0; ; index++) {
    const field = (name: string) => givenText(lines, `wikiSites.${index}.${name}`)?.trim();
    const [id, name, apiBaseUrl, searchKind] = ["id", "name", "apiBaseUrl", "searchKind"].map(field);
    const isComplete = id && name && apiBaseUrl && (searchKind === "opensearch" || searchKind === "fulltext");
    if (!isComplete) return sites.length > 0 ? sites : undefined;
    const isOpen = lines.get(`wikiSites.${index}.fulltextOnMirror`) === true;
    sites.push({ id, name, apiBaseUrl, searchKind, ...(isOpen && { fulltextOnMirror: true }) });
  }
}
