/*
 * Exercises model settings against real files in a temporary folder, with credentials from an
 * in-memory platform and a log that is recorded. Each test gets a fresh `home`; `prepare` writes
 * the slots file and builds the settings, then the test reads slots or presets back and looks at
 * the warnings. Some tests also change files directly, to see what the settings make of them.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryPlatform } from "@tessary/desktop-host";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createModelSettings } from "./model-config";

let home: string;
let folder: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "task-models-"));
  folder = join(home, ".brimel", "model");
  mkdirSync(join(folder, "task-model-presets"), { recursive: true });
});
afterEach(() => rmSync(home, { recursive: true }));

function prepare(lines: string[] = []) {
  // With no lines the file isn't created, which is the state of a home where no slot was ever
  // assigned.
  if (lines.length > 0) writeFileSync(join(folder, "task-models.yaml"), lines.join("\n"));
  const { credentials } = createMemoryPlatform({ facts: { userDataDir: home, documentsDir: home } });
  const { log, entries } = createRecordedLog();
  // `warnings` is a function because the entries come in only once the test reads something.
  return { settings: createModelSettings({ home, credentials, log }), warnings: () => entries.map(({ msg }) => msg) };
}

/**
 * Both lines are needed: a slot with just one of them counts as unset.
 */
const choice = (prefix: string, modelId: string) => [`${prefix}.keyId: key_001`, `${prefix}.modelId: ${modelId}`];

// Entry 0 repeats the main choice and is dropped, entry 1 is kept, and the missing entry 2 ends
// the chain, so entry 3 is never read. `extraction` lacks a model id and vanishes without a
// warning.
it("reads slots, and a fallback chain up to its first gap", () => {
  const { settings, warnings } = prepare([
    ...choice("dialogue", "gpt-4o"),
    ...choice("dialogue.fallbacks.0", "gpt-4o"),
    ...choice("dialogue.fallbacks.1", "glm-5"),
    ...choice("dialogue.fallbacks.3", "never-reached"),
    "extraction.keyId: key_001",
    ...choice("dispatch", "gpt-4o # 便宜"),
  ]);
  expect(settings.readTaskModelSlots()).toEqual({
    dialogue: { keyId: "key_001", modelId: "gpt-4o", fallbacks: [{ keyId: "key_001", modelId: "glm-5" }] },
  });
  // Slots are read in the schema's order, not the file's, so the warning about `dispatch` is
  // expected first although its lines come last.
  expect(warnings()).toEqual([
    expect.stringContaining("trailing comment"),
    expect.stringContaining("duplicate fallback entry"),
  ]);
});

it.each([
  ["gemini-3-pro", "thinking: high", undefined],
  ["gemini-3-pro", "thinking: auto", { thinking: "auto" }],
  ["o3", "thinking: off", undefined],
  ["o3", "thinking: low", { thinking: "low" }],
  ["unheard-of", "thinking: max", { thinking: "max" }],
  ["unheard-of", "thinking: most", undefined],
  ["unheard-of", "thinkingCustom: 8192", { thinkingCustom: "8192" }],
  ["unheard-of", "thinkingCustom: # none", undefined],
  ["gemini-3-pro", "thinkingCustom: high", undefined],
])("%s with %j thinks %j", (modelId, line, policy) => {
  const { settings, warnings } = prepare([...choice("dialogue", modelId), `dialogue.${line}`]);
  // Spreading an `undefined` policy adds nothing, so a refused line must leave the slot with its
  // key and model alone.
  expect(settings.readTaskModelSlots()?.dialogue).toEqual({ keyId: "key_001", modelId, ...policy });
  expect(warnings()).toHaveLength(policy ? 0 : 1);
});

it("reads the file again only when it has changed", () => {
  const { settings } = prepare(choice("dialogue", "one"));
  const path = join(folder, "task-models.yaml");
  const first = settings.readTaskModelSlots();
  // `toBe` asks for the very same object, which only the cache can return.
  expect(settings.readTaskModelSlots()).toBe(first);

  writeFileSync(path, choice("dialogue", "two").join("\n"));
  // "one" and "two" are equally long, so the file size stays the same and only the time can reveal
  // the change. Setting it five seconds ahead keeps the test independent of the clock's
  // resolution.
  utimesSync(path, new Date(), new Date(Date.now() + 5000));
  expect(settings.readTaskModelSlots()?.dialogue?.modelId).toBe("two");
  settings.writeTaskModels({});
  expect(settings.readTaskModelSlots()).toBeUndefined();
  // Writing no slots removes the file instead of leaving an empty one behind.
  expect(readdirSync(folder)).toEqual(["task-model-presets"]);
});

it("keeps presets, and knows which one is in force until the slots change", () => {
  const { settings } = prepare();
  expect(settings.saveTaskPreset({ name: "draft" })).toEqual({ ok: false, error: "no-slots" });
  const slots = { dialogue: { keyId: "key_001", modelId: "one", fallbacks: [{ keyId: "key_001", modelId: "two" }] } };
  settings.writeTaskModels(slots);
  expect(settings.saveTaskPreset({ name: "draft" })).toEqual({ ok: true });
  expect(settings.saveTaskPreset({ name: "Fast" })).toEqual({ ok: true });
  writeFileSync(join(folder, "task-model-presets", "not a name.yaml"), "");
  // Capitals sort before small letters, so "Fast" precedes "draft"; the file with spaces in its
  // name gives no row.
  expect(settings.listTaskPresets()).toEqual([
    { name: "Fast", slotCount: 1, hasFallbacks: true },
    { name: "draft", slotCount: 1, hasFallbacks: true },
  ]);
  // Saving a preset doesn't put it in force; only applying one sets the marker.
  expect(settings.readActiveTaskPreset()).toBeUndefined();

  settings.writeTaskModels({ dispatch: { keyId: "key_001", modelId: "three" } });
  expect(settings.applyTaskPreset({ name: "draft" })).toEqual({ ok: true });
  expect(settings.readTaskModelSlots()).toEqual(slots);
  const inForce = readFileSync(join(folder, "task-models.yaml"), "utf8");
  settings.deleteTaskPreset({ name: "Fast" });
  // Deleting a preset that isn't in force must leave the slots file unchanged to the letter,
  // marker included.
  expect(readFileSync(join(folder, "task-models.yaml"), "utf8")).toBe(inForce);
  expect(settings.readActiveTaskPreset()).toBe("draft");

  expect(settings.deleteTaskPreset({ name: "draft" })).toEqual({ ok: true });
  expect(settings.readActiveTaskPreset()).toBeUndefined();
  expect(settings.readTaskModelSlots()).toEqual(slots);
  expect(settings.applyTaskPreset({ name: "draft" })).toEqual({ ok: false, error: "not-found" });
  // Joined to the presets folder, this name would lead to the slots file itself, so it has to be
  // refused before any path is used.
  expect(settings.deleteTaskPreset({ name: "../task-models" })).toEqual({ ok: false, error: "invalid-name" });
  expect(settings.deleteTaskPreset(null)).toEqual({ ok: false, error: "invalid-name" });
});
