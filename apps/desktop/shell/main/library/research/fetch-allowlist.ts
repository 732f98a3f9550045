import { statSync } from "node:fs";
import { urlOrigin } from "../../../research-network/public-address";
import type { ParserSettings } from "../document-reading/parser-settings";
import type { SearchSettings } from "./web-search/search-settings";

export interface FetchAllowlistNeeds {
  searchSettings: Pick<SearchSettings, "path" | "readSearchConfig">;
  parserSettings: Pick<ParserSettings, "path" | "readDocParserConfig">;
}

/** The hosts that research may reach wherever they lie: those of the services that the author has configured. */
export function createFetchAllowlist({ searchSettings, parserSettings }: FetchAllowlistNeeds): () => readonly string[] {
  let known: { version: string; origins: readonly string[] } | undefined;

  const configuredOrigins = (): string[] => {
    const { searxngUrls = [], wikiSitesOverrides = [] } = searchSettings.readSearchConfig();
    const { baseUrl } = parserSettings.readDocParserConfig();
    const addresses = [
      ...searxngUrls,
      ...(baseUrl ? [baseUrl] : []),
      ...wikiSitesOverrides.map((site) => site.apiBaseUrl),
    ];
    return [
      ...new Set(addresses.filter((address) => URL.canParse(address)).map((address) => urlOrigin(new URL(address)))),
    ];
  };

  // The files can also be edited by hand, and a page asks for hundreds of things at once.
  return () => {
    const version = [searchSettings.path, parserSettings.path].map(fileVersion).join();
    if (known?.version !== version) known = { version, origins: configuredOrigins() };
    return known.origins;
  };
}

function fileVersion(path: string): string {
  const file = statSync(path, { throwIfNoEntry: false });
  return file ? `${file.ino}:${file.mtimeMs}:${file.size}` : "";
}
