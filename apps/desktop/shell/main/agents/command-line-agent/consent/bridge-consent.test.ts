/*
 * Tests how the author's settings are read and merged, and how the stored choice is weighed and
 * taken back. The tests work on real files below a temporary home that is made anew for each and
 * removed afterwards, so no choice carries over.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  agySettingsPath,
  detectPreauthConflicts,
  mergeAgySettingsWithPreauth,
  readAgySettingsFromDisk,
} from "./author-settings";
import {
  createAgyBridgeConsentStore,
  defaultAgyBridgeConsentFilePath,
  resolveAgyBridgeConsentState,
  revokeAgyBridgeConsent,
} from "./bridge-consent";

const serverName = "novel-writing";
const rule = "mcp(novel-writing/*)";
let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "consent-"));
});
afterEach(() => rmSync(home, { recursive: true }));

/**
 * The folders have to be made first, because the settings lie several levels below a home that
 * starts out empty.
 */
function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

it("allows the writing tools in a copy of the author's settings, and keeps everything else", () => {
  const merge = (settings: object) => mergeAgySettingsWithPreauth({ ...settings }, serverName);
  expect(merge({ theme: "dark" })).toEqual({ theme: "dark", permissions: { allow: [rule] } });
  // A list is no usable `permissions` object, so it is replaced and not extended.
  expect(merge({ permissions: [] })).toEqual({ permissions: { allow: [rule] } });
  const deny = ["command(rm)"];
  // The 7 is dropped because only texts count as rules. The new rule goes after "a", and `deny` is
  // left alone.
  expect(merge({ permissions: { deny, allow: [7, "a"] } })).toEqual({ permissions: { deny, allow: ["a", rule] } });
  const allowed = { permissions: { allow: [rule] } };
  // Called directly, since the copy made by `merge` would defeat `toBe`: with the rule already
  // present, the very same object comes back.
  expect(mergeAgySettingsWithPreauth(allowed, serverName)).toBe(allowed);
});

it("tells settings that are not there from settings that are broken", () => {
  const path = agySettingsPath(home);
  // A missing file is reported without a path, a blank one with it.
  expect(readAgySettingsFromDisk(home)).toEqual({ ok: false, kind: "empty" });
  write(path, " \n");
  expect(readAgySettingsFromDisk(home)).toEqual({ ok: false, kind: "empty", path });
  // The first does not parse; the other two are valid JSON but no object.
  for (const broken of ["{", "[]", "null"]) {
    write(path, broken);
    expect(readAgySettingsFromDisk(home)).toMatchObject({ kind: "corrupt", message: expect.any(String), path });
  }
  write(path, '{"permissions":{}}');
  expect(readAgySettingsFromDisk(home)).toEqual({ ok: true, value: { permissions: {} } });
});

it("weighs the author's choice against the author's own rules", () => {
  const one = "mcp(novel-writing/read_file)";
  const settings = { permissions: { ask: [one, "mcp(*)"], deny: ["mcp(*)", "mcp(mail/*)", 3] } };
  // Deny rules come first, so "mcp(*)" leads and its repetition under `ask` is dropped. The rule
  // for another server and the 3 do not count.
  expect(detectPreauthConflicts(settings, serverName)).toEqual(["mcp(*)", one]);
  // Each pair holds the state with the conflicting settings, then the state without any settings.
  const stateOf = (consent?: "allowed" | "declined") => [
    resolveAgyBridgeConsentState({ consent, settings, serverName }),
    resolveAgyBridgeConsentState({ consent, serverName }),
  ];
  // A refusal wins even over conflicting rules.
  expect(stateOf("declined")).toEqual(["declined", "declined"]);
  expect(stateOf("allowed")).toEqual(["conflict", "ok"]);
  expect(stateOf()).toEqual(["conflict", "missing-consent"]);
});

it("remembers the choice until it is taken back, which has to wait for open sessions", () => {
  const filePath = defaultAgyBridgeConsentFilePath(home);
  const store = createAgyBridgeConsentStore({ filePath, now: () => new Date(0) });
  expect(store.read()).toBeUndefined();
  store.set("allowed");
  // The exact text also fixes the order of the keys and the indentation; the time comes from the
  // `now` passed in.
  const file = '{\n  "version": 1,\n  "consent": "allowed",\n  "updatedAt": "1970-01-01T00:00:00.000Z"\n}';
  expect(readFileSync(filePath, "utf8")).toBe(file);

  const activeSessions = ["s1"];
  const revoke = () => revokeAgyBridgeConsent({ store, activeSessionIds: () => [...activeSessions] });
  expect(revoke()).toEqual({ ok: false, error: "active-sessions", activeSessions: ["s1"] });
  expect(store.read()).toBe("allowed");
  activeSessions.pop();
  expect(revoke()).toEqual({ ok: true });
  // Taking the choice back keeps the file and leaves only its version.
  expect(JSON.parse(readFileSync(filePath, "utf8"))).toEqual({ version: 1 });

  // An unknown choice, broken JSON and a list all read as no choice at all.
  for (const broken of ['{"consent":"yes"}', "{", "[]"]) {
    writeFileSync(filePath, broken);
    expect(store.read()).toBeUndefined();
  }
});
