/*
 * Checks the way from a loaded configuration to the form and back to what is saved. Most cases
 * seed a draft from `loaded`, override a few fields and look at the saved result or at the first
 * issue found, so each case differs from a valid form only in what it names.
 */
import { type ResearchConfigView, researchConfigSaveSchema } from "@tessary/shared-contracts";
import { expect, it, test } from "vitest";
import {
  DEFAULT_ORDER_TEXT,
  findFormIssue,
  formToSave,
  parseEngineOrder,
  parseUrlLines,
  type ResearchForm,
  seedDraft,
} from "./research-form";

const wiki = {
  id: "w",
  name: "作品百科",
  apiBaseUrl: "https://wiki.example",
  searchKind: "fulltext" as const,
  fulltextOnMirror: true,
};
/**
 * No `engineOrder` is stored here, so a save that contains one without an edit has made it up.
 */
const loaded: ResearchConfigView = {
  net: { proxyMode: "custom", proxyUrl: "http://127.0.0.1:7890" },
  docParser: { type: "mineru", baseUrl: "http://127.0.0.1:8000" },
  search: {
    searxngLocalhostProbe: true,
    searxngUrls: ["http://127.0.0.1:8888"],
    wikiSitesOverrides: [wiki],
    tavilyApiKeySet: true,
    bochaApiKeySet: false,
    anysearchApiKeySet: false,
  },
  wikiPresets: [],
};
/** As it travels: what is undefined is not there. */
const saved = (fields: Partial<ResearchForm>) =>
  JSON.parse(JSON.stringify(formToSave({ ...seedDraft(loaded), ...fields }, loaded)));

test("a page that was only looked at saves what was stored, and nothing that nobody chose", () => {
  // These flags only tell that a key is stored. They are not part of a save and are taken out of
  // the expected value.
  const { tavilyApiKeySet: _, bochaApiKeySet: __, anysearchApiKeySet: ___, ...search } = loaded.search;
  expect(saved({})).toEqual({ net: loaded.net, docParser: loaded.docParser, search });
  expect(researchConfigSaveSchema.safeParse(saved({})).error).toBeUndefined();
});

test("an order of the author's own is kept, and an emptied one is none", () => {
  // The full-width comma, the semicolon and plain spaces all separate names, also when mixed.
  expect(saved({ engineOrderText: "tavily，bing ; ddg  baidu" }).search.engineOrder).toEqual([
    "tavily",
    "bing",
    "ddg",
    "baidu",
  ]);
  expect(saved({ engineOrderText: "" }).search).not.toHaveProperty("engineOrder");
  const ordered = { ...loaded, search: { ...loaded.search, engineOrder: ["ddg"] } };
  // Where an order is stored, going back to the default text is a choice and is written out in
  // full. The untouched page above, with none stored, saves none.
  const restored = { ...seedDraft(ordered), engineOrderText: DEFAULT_ORDER_TEXT };
  expect(formToSave(restored, ordered).search.engineOrder).toEqual(DEFAULT_ORDER_TEXT.split(", "));
  // Separators alone give no order, not an empty list.
  expect(parseEngineOrder(" ,；")).toBeUndefined();
  expect(parseUrlLines(" http://a \r\n\r\nhttp://b")).toEqual(["http://a", "http://b"]);
});

test("a key is kept, replaced or cleared", () => {
  // In turn: cleared, which is saved as null; replaced, with the spaces cut off; and only a space
  // typed, which counts as untouched and leaves the field out.
  const keys = {
    tavily: { typed: "", clears: true },
    bocha: { typed: " sk ", clears: false },
    anysearch: { typed: " ", clears: false },
  };
  const { search } = saved({ keys });
  expect(search).toMatchObject({ tavilyApiKey: null, bochaApiKey: "sk" });
  expect(search).not.toHaveProperty("anysearchApiKey");
});

test("what another choice hides is not saved", () => {
  expect(saved({ proxyMode: "off", docType: "" })).toMatchObject({ net: { proxyMode: "off" }, docParser: {} });
  // Compared exactly, because `toMatchObject` would also accept a left-over `proxyUrl`.
  expect(saved({ proxyMode: "off" }).net).toEqual({ proxyMode: "off" });
});

/**
 * The issue names the address without surrounding spaces, and of several lines only the unfit one.
 */
const unfit = (address: string): ReturnType<typeof findFormIssue> => [
  "researchSettings.validationAddress",
  { address },
];

// A wiki row with a blank name but an address is refused, while a row with id, name and address
// all blank is passed over. An address without a scheme is unfit in each of the three places.
it.each<[string, Partial<ResearchForm>, ReturnType<typeof findFormIssue>]>([
  ["a proxy without an address", { proxyUrl: " " }, ["researchSettings.validationProxyUrl"]],
  ["the same, where no proxy is used", { proxyMode: "system", proxyUrl: "" }, undefined],
  ["a parser without an address", { docBaseUrl: "" }, ["researchSettings.validationDocBaseUrl"]],
  ["half a wiki site", { wikiSites: [{ ...wiki, name: " " }] }, ["researchSettings.validationWikiRow"]],
  ["an empty wiki site", { wikiSites: [{ ...wiki, id: "", name: " ", apiBaseUrl: "" }] }, undefined],
  ["a wiki's host alone", { wikiSites: [{ ...wiki, apiBaseUrl: " wiki.example" }] }, unfit("wiki.example")],
  ["a parser's host and port", { docBaseUrl: "localhost:8000" }, unfit("localhost:8000")],
  ["a search instance like that", { searxngUrlsText: "http://a\n127.0.0.1:8888" }, unfit("127.0.0.1:8888")],
])("%s", (_, fields, issue) => {
  expect(findFormIssue({ ...seedDraft(loaded), ...fields })).toEqual(issue);
});
