/*
 * Runs the search settings against a real file in a temporary home folder, some of whose lines are
 * written by hand. `prepare` makes new settings over the same folder, so a second call in one test
 * acts like a restart: the file is still there, but what the first settings held in memory is
 * gone. With `prepare(false)` the same file is met while credentials are unavailable. The home
 * folder is new for each test and removed afterwards, so no test finds another's lines.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryPlatform } from "@tessary/desktop-host";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { createSearchSettings } from "./search-settings";

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "search-settings-"));
  // The folder has to be there beforehand, because the first test writes the file by hand before
  // the settings have written anything.
  mkdirSync(join(home, ".brimel", "model"), { recursive: true });
});
afterEach(() => rmSync(home, { recursive: true }));

async function prepare(credentialsAvailable = true) {
  const { credentials } = createMemoryPlatform({
    facts: { userDataDir: home, documentsDir: home },
    credentialsAvailable,
  });
  await credentials.prepare();
  return createSearchSettings({ home, credentials, log: createRecordedLog().log });
}
const file = () => join(home, ".brimel", "model", "search-config.yaml");
const lines = () => readFileSync(file(), "utf8").trimEnd().split("\n");

it("reads lists as far as they are whole, and nothing of a file that makes no sense", async () => {
  const settings = await prepare();
  // No file yet counts as a file without lines, so the schema's defaults come out.
  expect(settings.readSearchConfig()).toEqual({ searxngLocalhostProbe: true });
  const site = (index: number, name: string) =>
    ["id: w", `name: ${name}`, "apiBaseUrl: https://w.example", "searchKind: fulltext"].map(
      (line) => `wikiSites.${index}.${line}`,
    );
  // Number 1 is blank and is skipped, number 3 is missing and ends the list. So `baidu` at number
  // 4 is not reached, and `bing` and `ddg` remain.
  const given = ["engineOrder.0: bing", 'engineOrder.1: ""', "engineOrder.2: ddg", "engineOrder.4: baidu"];
  // Site 1 has no name, which ends the list there: site 2 is complete and still not read.
  const sites = [...site(0, "百科"), ...site(1, ""), ...site(2, "第三")];
  writeFileSync(file(), [...given, ...sites, "tavilyApiKey: plain"].join("\n"));
  expect(settings.readSearchConfig()).toEqual({
    searxngLocalhostProbe: true,
    engineOrder: ["bing", "ddg"],
    wikiSitesOverrides: [{ id: "w", name: "百科", apiBaseUrl: "https://w.example", searchKind: "fulltext" }],
    tavilyApiKey: "plain",
  });
  // An address without its scheme passes the check for completeness but not the schema. The whole
  // parse then fails, so the good engine order is lost with it and only the defaults are left.
  writeFileSync(file(), [...given, ...site(0, "百科")].join("\n").replace("https://w.example", "w.example"));
  expect(settings.readSearchConfig()).toEqual({ searxngLocalhostProbe: true });
});

it("writes what it reads back, with keys that nobody else can read", async () => {
  const settings = await prepare();
  const search = {
    searxngLocalhostProbe: false,
    engineOrder: ["ddg", "123"],
    searxngUrls: ["http://127.0.0.1:8080/?a=1"],
    wikiSitesOverrides: [
      {
        id: "w",
        name: "百科",
        apiBaseUrl: "https://w.example",
        searchKind: "opensearch" as const,
        fulltextOnMirror: true,
      },
    ],
  };
  await settings.writeSearchConfig({ ...search, tavilyApiKey: " tvly-1 ", bochaApiKey: "bocha-1" });
  expect(settings.readSearchConfig()).toEqual({ ...search, tavilyApiKey: "tvly-1", bochaApiKey: "bocha-1" });
  // `"123"` has to stay in quotes: reading ends a list at the first value that is not a string.
  expect(lines().slice(0, 4)).toEqual([
    "searxngLocalhostProbe: false",
    "engineOrder.0: ddg",
    'engineOrder.1: "123"',
    expect.stringContaining("searxngUrls.0: "),
  ]);
  expect(lines().join()).not.toMatch(/tvly-1|bocha-1/);

  const before = lines();
  // The empty engine order is refused when the input is parsed, which comes before anything is
  // written.
  await expect(settings.writeSearchConfig({ searxngLocalhostProbe: true, engineOrder: [] })).rejects.toThrow();
  expect(lines()).toEqual(before);
  // `null` removes a key, while a blank one keeps what is stored. The lists are not given and so
  // disappear, since each write replaces the whole file.
  await settings.writeSearchConfig({ searxngLocalhostProbe: true, tavilyApiKey: null, bochaApiKey: " " });
  expect(settings.readSearchConfig()).toEqual({ searxngLocalhostProbe: true, bochaApiKey: "bocha-1" });
});

it("loses no key because another line makes no sense", async () => {
  const settings = await prepare();
  await settings.writeSearchConfig({ searxngLocalhostProbe: true, bochaApiKey: "bocha-1" });
  writeFileSync(
    file(),
    `${readFileSync(file(), "utf8")}wikiSites.0.id: w
wikiSites.0.name: w\nwikiSites.0.apiBaseUrl: nowhere\nwikiSites.0.searchKind: fulltext\n`,
  );
  expect(settings.readSearchConfig()).toEqual({ searxngLocalhostProbe: true });
  // The write takes the stored key from the raw lines, not from `readSearchConfig`, which has just
  // fallen back to the defaults. The broken wiki lines are not carried over, so the file can be
  // read again.
  await settings.writeSearchConfig({ searxngLocalhostProbe: true });
  expect(settings.readSearchConfig().bochaApiKey).toBe("bocha-1");
});

it("never sends a key that cannot be opened now, and keeps it as it is stored", async () => {
  await (await prepare()).writeSearchConfig({ searxngLocalhostProbe: true, bochaApiKey: "bocha-1" });
  const stored = lines();
  const locked = await prepare(false);
  expect(locked.readSearchConfig().bochaApiKey).toBeTruthy();
  expect(await locked.readConfigToSearch()).toEqual({ searxngLocalhostProbe: true });
  await locked.writeSearchConfig({ searxngLocalhostProbe: true, tavilyApiKey: "tvly-1" });
  // The stored form of one key is written back unchanged, and the new key gets no line at all.
  expect(lines()).toEqual(stored);
  // It cannot be stored, so it serves until the process ends.
  expect(await locked.readConfigToSearch()).toEqual({ searxngLocalhostProbe: true, tavilyApiKey: "tvly-1" });
  expect((await prepare()).readSearchConfig()).toEqual({ searxngLocalhostProbe: true, bochaApiKey: "bocha-1" });
});
