/*
 * Checks that one allowlist function follows the settings as they change: first a parser file
 * written directly to disk, then values written through both settings objects.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryPlatform } from "@tessary/desktop-host";
import { expect, it, onTestFinished } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createParserSettings } from "../document-reading/parser-settings";
import { createFetchAllowlist } from "./fetch-allowlist";
import { createSearchSettings } from "./web-search/search-settings";

it("lets research reach the author's own services from the first request on, also those entered by hand", async () => {
  const home = mkdtempSync(join(tmpdir(), "fetch-allowlist-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const models = join(home, ".brimel", "model");
  mkdirSync(models, { recursive: true });
  // Written without the settings object, as an edit by hand would be, so the first call has to
  // find it on disk.
  writeFileSync(join(models, "doc-parser.yaml"), "type: mineru\nbaseUrl: http://127.0.0.1:8000\n");

  const { credentials } = createMemoryPlatform({ facts: { userDataDir: home, documentsDir: home } });
  const searchSettings = createSearchSettings({ home, credentials, log: createRecordedLog().log });
  const parserSettings = createParserSettings(home);
  const researchFetchAllowlist = createFetchAllowlist({ searchSettings, parserSettings });
  expect(researchFetchAllowlist()).toEqual(["127.0.0.1:8000"]);

  const wiki = { id: "w", name: "家里的百科", apiBaseUrl: "http://[fd00::1]/wiki", searchKind: "fulltext" as const };
  // The first two addresses share a host and give one entry. "nowhere" does not parse as a URL and
  // gives none.
  const searxngUrls = ["http://192.168.1.5/searx", "http://192.168.1.5/", "nowhere"];
  await searchSettings.writeSearchConfig({ searxngLocalhostProbe: true, searxngUrls, wikiSitesOverrides: [wiki] });
  parserSettings.writeDocParserConfig({});
  expect(researchFetchAllowlist()).toEqual(["192.168.1.5", "fd00::1"]);
});
