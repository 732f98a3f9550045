/*
 * Checks what the research settings accept when saved and what is stored from them. A minimal
 * valid request serves as the base; the tests replace whole sections of it and look at the parsed
 * result or at the paths of the reported issues.
 */
import { describe, expect, test } from "vitest";
import { researchConfigSaveSchema } from "./research-config-save";
import { searchConfigSchema } from "./research-search";

/**
 * The probe flag must be given here, because the save schema replaces the default of true with a
 * plain boolean.
 */
const saved = { net: {}, search: { searxngLocalhostProbe: false }, docParser: {} };
const wiki = { id: "w", name: "百科", apiBaseUrl: " https://wiki.invalid/w ", searchKind: "fulltext" };

describe("saving the research configuration", () => {
  // The spread is shallow: a changed section replaces the base one entirely, so a row for `search`
  // has to repeat the flag.
  const faults = (change: object) =>
    researchConfigSaveSchema.safeParse({ ...saved, ...change }).error?.issues.map((issue) => issue.path.join("."));

  test("takes keys to store, to keep and to remove, and no flag that the page was shown", () => {
    const search = { searxngLocalhostProbe: true, tavilyApiKey: null, bochaApiKey: "", anysearchApiKey: "k" };
    // The unknown `tavilyApiKeySet` is dropped in parsing, while null and the empty key come
    // through unchanged.
    expect(researchConfigSaveSchema.parse({ ...saved, search: { ...search, tavilyApiKeySet: true } })).toEqual({
      net: { proxyMode: "system" },
      search,
      docParser: {},
    });
  });

  test.each([
    [{ net: { proxyMode: "custom" } }, "net.proxyUrl"],
    [{ net: { proxyMode: "custom", proxyUrl: "  " } }, "net.proxyUrl"],
    [{ search: {} }, "search.searxngLocalhostProbe"],
    [{ search: { ...saved.search, engineOrder: [] } }, "search.engineOrder"],
    [
      { search: { ...saved.search, wikiSitesOverrides: [{ ...wiki, apiBaseUrl: "wiki/w" }] } },
      "search.wikiSitesOverrides.0.apiBaseUrl",
    ],
    [{ docParser: { type: "mineru" } }, "docParser.baseUrl"],
    [{ docParser: { baseUrl: "http://127.0.0.1:5001" } }, "docParser.baseUrl"],
  ])("%j is refused at %s", (change, path) => {
    // Comparing the whole list also demands that no second issue is reported.
    expect(faults(change)).toEqual([path]);
  });
});

test("addresses are stored without the blanks around them", () => {
  const config = searchConfigSchema.parse({ searxngUrls: [" http://127.0.0.1:8080 "], wikiSitesOverrides: [wiki] });
  expect(config).toEqual({
    searxngLocalhostProbe: true,
    searxngUrls: ["http://127.0.0.1:8080"],
    wikiSitesOverrides: [{ ...wiki, apiBaseUrl: "https://wiki.invalid/w" }],
  });
});
