/*
 * Checks the model configuration against real files in a temporary home folder: what a save
 * writes, what a later read makes of it, and what must survive a locked store, an unreadable file
 * or a sync copy. Tests write files by hand where the form on disk matters, and call startRun
 * again where a value must be proven to lie on disk and not in the memory of the first run. What a
 * page was last shown decides what a later save may delete, so the order of page reads and saves
 * matters.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryPlatform } from "@tessary/desktop-host";
import type { ModelConfigSave } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createModelSettings } from "./model-config";

type Key = ModelConfigSave["keys"][number];

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "model-settings-"));
});
afterEach(() => rmSync(home, { recursive: true }));

const modelFolder = (...path: string[]) => join(home, ".brimel", "model", ...path);
const keyFile = (id: string) => readFileSync(modelFolder("keys", `${id}.yaml`), "utf8");
/**
 * Gives the raw text after the colon, quotes included, so that two stored forms can be compared
 * character by character.
 */
const apiKeyLine = (id: string) => /^apiKey: (.*)$/m.exec(keyFile(id))?.[1];

function writeModelFile(path: string, lines: string): void {
  mkdirSync(join(modelFolder(path), ".."), { recursive: true });
  writeFileSync(modelFolder(path), lines);
}

/** A folder in its place fails to be read as a file does that another program has locked. Answers how to let go. */
function hold(file: string): () => void {
  // The content has to be taken first, since the file is gone once the folder stands in its place.
  // Letting go removes the folder before the same bytes go back.
  const stored = readFileSync(file);
  rmSync(file);
  mkdirSync(file);
  return () => {
    rmSync(file, { recursive: true });
    writeFileSync(file, stored);
  };
}

/** One run of the application on the same home folder. `keyring` opens and locks while it runs. */
function startRun(isOpen = true) {
  const keyring = { isOpen };
  const platform = createMemoryPlatform({ facts: { userDataDir: home, documentsDir: home } });
  const { log, entries } = createRecordedLog();
  // The state is asked at the time of the call, so a test can open the store in the middle of a
  // run by setting isOpen.
  const credentials = { ...platform.credentials, available: () => keyring.isOpen };
  const settings = createModelSettings({ home, credentials, log });
  return {
    settings,
    keyring,
    warnings: entries,
    apiKeys: () => settings.readModelConfig().keys.map((key) => key.apiKey),
  };
}

const model = { id: "gpt-4o", capability: "text", alias: "GPT-4o", enabled: true } as const;
const key = (changes: Partial<Key> = {}): Key => ({
  id: "key_001",
  name: "主力",
  protocol: "openai-compatible",
  baseUrl: "https://models.example/v1",
  apiKey: "sk-secret",
  models: [model],
  ...changes,
});

it("reads back what was saved, also where a text looks like a number", () => {
  const { settings } = startRun();
  const defaults = { temperature: 0.7, contextWindow: 65_536 };
  // The id "2024", the name "true", the header "007" and the model id "4" would come back as a
  // number or a boolean if they were written without care for their type. The price 0 must not be
  // lost as if it were absent.
  const saved: ModelConfigSave = {
    keys: [
      key({
        id: "2024",
        name: "true",
        customHeaders: { "X-Tier": "007" },
        timeoutSeconds: 90,
        streamingDisabled: true,
        verifySsl: true,
        models: [
          {
            ...model,
            id: "4",
            alias: "4",
            defaults,
            extraBody: { top_k: 5, tag: "a: #b" },
            pricing: { inputPerMillion: 0 },
          },
        ],
      }),
      {
        id: "key_002",
        name: "Agent",
        protocol: "antigravity-cli",
        cliExecutable: "/opt/agent tools/agy",
        apiKey: "",
        models: [{ ...model, id: "fast", alias: "快速" }],
      },
    ],
    embeddingModel: { keyId: "2024", modelId: "4" },
    taskModels: { dialogue: { keyId: "2024", modelId: "4" } },
  };
  settings.writeModelConfig(saved);
  expect(settings.readModelConfig()).toEqual(saved);

  // Saving nothing removes the files of the choices but leaves the empty keys folder, whose
  // presence keeps older profiles from being brought over again.
  settings.writeModelConfig({ keys: [] });
  expect(settings.readModelConfig()).toEqual({ keys: [] });
  expect(readdirSync(modelFolder())).toEqual(["keys"]);
});

it("takes capability and name of a model from the catalogue", () => {
  // The file gives no name, protocol or enabled line, so the id, the default protocol and false
  // stand in. Capability and alias are given, yet the catalogue's answer replaces both.
  writeModelFile(
    "keys/a.yaml",
    "id: a\nmodels.0.id: vendor/unheard-of\nmodels.0.capability: embedding\nmodels.0.alias: 旧名\n",
  );
  const [read] = startRun().settings.readModelConfig().keys;
  expect(read).toMatchObject({ name: "a", protocol: "openai-compatible" });
  expect(read?.models).toEqual([{ id: "vendor/unheard-of", capability: "text", alias: "unheard-of", enabled: false }]);
});

it("drops the lines of a key file that make no sense, names them in the log and never quotes a header", () => {
  // Good and bad lines are mixed on purpose. The Authorization value has 10 + 8192 characters and
  // so exceeds the limit of 8192; models.2 follows a missing models.1 and is never reached.
  const lines = [
    "id: a",
    "apiKey: sk-1",
    "timeoutSeconds: 86401",
    "headers.Host: other.example",
    "headers.X Y: 1",
    "headers.X-Empty:",
    `headers.Authorization: "top-secret${"x".repeat(8192)}"`,
    "headers.X-Tier: 2",
    "models.0.id: gpt-4o",
    "models.0.defaults.temperature: 3",
    "models.0.defaults.maxOutputTokens: 1.5",
    "models.0.pricing.inputPerMillion: -1",
    "models.0.pricing.outputPerMillion: 0",
    "models.0.extraBody: [1]",
    "models.2.id: after-a-gap",
  ];
  writeModelFile("keys/a.yaml", lines.join("\n"));
  // A file without an id gives no key and no warning, which the check on keyId and file below
  // relies on.
  writeModelFile("keys/nameless.yaml", "name: 没有编号\n");
  const { settings, warnings } = startRun();
  const { keys } = settings.readModelConfig();
  expect(keys).toMatchObject([{ id: "a", apiKey: "sk-1", customHeaders: { "X-Tier": "2" } }]);
  expect(keys[0]).not.toHaveProperty("timeoutSeconds");
  // Both defaults are refused, so the whole defaults object is absent. Of the prices, -1 goes and
  // 0 stays.
  expect(keys[0]?.models).toEqual([{ ...model, enabled: false, pricing: { outputPerMillion: 0 } }]);

  // The order follows the reading: headers, then the timeout, then the model's fields. The timeout
  // warning has neither name nor field and shows its value; the one for extraBody has none of the
  // three, hence undefined.
  expect(warnings.map(({ name, field, value }) => name ?? field ?? value)).toEqual([
    "Host",
    "X Y",
    "X-Empty",
    "Authorization",
    86_401,
    "temperature",
    "maxOutputTokens",
    "inputPerMillion",
    undefined,
  ]);
  expect(warnings.every(({ keyId, file }) => keyId === "a" && file === "a.yaml")).toBe(true);
  expect(JSON.stringify(warnings)).not.toContain("top-secret");
});

describe("credentials", () => {
  it("are encrypted on disk, and kept by a save that leaves them empty", () => {
    const { settings } = startRun();
    settings.writeModelConfig({ keys: [key()] });
    expect(keyFile("key_001")).not.toContain("sk-secret");
    // Pages never hold a credential and send it back empty, so empty has to mean unchanged. The
    // new run proves that the file still holds it.
    settings.writeModelConfig({ keys: [key({ apiKey: "", name: "改名" })] });
    expect(startRun().apiKeys()).toEqual(["sk-secret"]);

    // A credential lying in clear text is encrypted by the next save, even one that does not
    // mention it.
    writeModelFile("keys/key_001.yaml", "id: key_001\napiKey: sk-clear\n");
    settings.writeModelConfig({ keys: [key({ apiKey: "" })] });
    expect(keyFile("key_001")).not.toContain("sk-clear");
    expect(startRun().apiKeys()).toEqual(["sk-clear"]);
  });

  it("survive every save made while the system's store is locked", () => {
    startRun().settings.writeModelConfig({ keys: [key()] });
    const stored = apiKeyLine("key_001");

    const locked = startRun(false);
    locked.settings.writeModelConfig({ keys: [key({ apiKey: "", name: "改名" })] });
    // Without the store nothing can be decrypted and encrypted anew, so the stored form is carried
    // over as it stands while the name changes.
    expect(apiKeyLine("key_001")).toBe(stored);

    // Clear text cannot be encrypted now either; dropping it for that reason would lose the only
    // copy.
    writeModelFile("keys/key_001.yaml", "id: key_001\napiKey: sk-of-an-earlier-version\n");
    locked.settings.writeModelConfig({ keys: [key({ apiKey: "" })] });
    expect(startRun().apiKeys()).toEqual(["sk-of-an-earlier-version"]);

    // Protected on another computer: the store is open, and still nothing can read it.
    const foreign = Buffer.alloc(64, "foreign").toString("base64");
    writeModelFile("keys/key_001.yaml", `id: key_001\napiKey: "${foreign}"\n`);
    const elsewhere = startRun();
    elsewhere.settings.writeModelConfig({ keys: [key({ apiKey: "" })] });
    // The unreadable form stays on disk untouched, and the problem text asks the author to enter
    // the credential again.
    expect(apiKeyLine("key_001")).toBe(`"${foreign}"`);
    expect(elsewhere.settings.credentialProblem(elsewhere.apiKeys()[0])).toContain("重新填写");
  });

  it("serve until the process ends when they cannot be encrypted", () => {
    const { settings, keyring, warnings, apiKeys } = startRun(false);
    settings.writeModelConfig({ keys: [key(), key({ id: "key_002", apiKey: "sk-other" })] });
    // No clear text reaches the disk: the files hold an empty credential, while this run goes on
    // serving both from memory. Two keys lead to one warning, and a new run finds neither
    // credential.
    expect([apiKeyLine("key_001"), apiKeyLine("key_002")]).toEqual(['""', '""']);
    expect(apiKeys()).toEqual(["sk-secret", "sk-other"]);
    expect(warnings).toHaveLength(1);
    expect(JSON.stringify(warnings)).not.toContain("sk-");
    expect(startRun().apiKeys()).toEqual(["", ""]);

    // Once the store opens, a save with an empty credential writes the one remembered in memory.
    // key_002 is left out of this save and is therefore deleted.
    keyring.isOpen = true;
    settings.writeModelConfig({ keys: [key({ apiKey: "" })] });
    expect(startRun().apiKeys()).toEqual(["sk-secret"]);
  });
});

describe("a save", () => {
  it("leaves alone a key file that cannot be read now", () => {
    const { settings } = startRun();
    settings.writeModelConfig({ keys: [key(), key({ id: "key_003" })] });
    // A folder in its place fails to be read as a locked file does.
    mkdirSync(modelFolder("keys", "key_002.yaml"));
    // key_003 is known from the save before and missing here, so it is deleted. key_002 could not
    // be read, so its absence from the save says nothing about the author's wish.
    settings.writeModelConfig({ keys: [key({ apiKey: "" })] });
    expect(readdirSync(modelFolder("keys"))).toEqual(["key_001.yaml", "key_002.yaml"]);

    // A save that names the unreadable key is refused as a whole: key_001 keeps its old name
    // although it comes first in the list.
    const change = { keys: [key({ name: "改名" }), key({ id: "key_002", name: "备用", apiKey: "" })] };
    expect(() => settings.writeModelConfig(change)).toThrow("备用");
    expect(settings.readModelConfig().keys).toMatchObject([{ name: "主力" }]);
  });

  it("deletes only keys that the page knew", () => {
    const { settings } = startRun();
    settings.writeModelConfig({ keys: [key(), key({ id: "key_002" })] });
    // Held by another program just while the page asks.
    const letGo = hold(modelFolder("keys", "key_002.yaml"));
    // key_002 is unreadable at this moment, so the page gets key_001 alone and cannot have removed
    // the other.
    const onPage = settings.readModelConfigForPages();
    letGo();

    settings.writeModelConfig({ keys: onPage.keys });
    expect(startRun().apiKeys()).toEqual(["sk-secret", "sk-secret"]);
    // Taking the id of a key that the page never saw would overwrite that key's credential, so the
    // save is refused with the new key's name.
    const newKey = key({ id: "key_002", name: "新钥匙", apiKey: "sk-new" });
    expect(() => settings.writeModelConfig({ keys: [...onPage.keys, newKey] })).toThrow("新钥匙");
    expect(startRun().apiKeys()).toEqual(["sk-secret", "sk-secret"]);

    // Called for its effect alone: it notes key_002 as shown. The same save that kept the key
    // before now deletes it.
    settings.readModelConfigForPages();
    settings.writeModelConfig({ keys: onPage.keys });
    expect(startRun().apiKeys()).toEqual(["sk-secret"]);
  });

  it("removes only choices that the page knew", () => {
    const { settings } = startRun();
    const model = { keyId: "key_001", modelId: "gpt-4o" };
    const choices = { embeddingModel: model, rerankModel: model, visionModel: model };
    const keys = [key({ apiKey: "" })];
    settings.writeModelConfig({ keys, ...choices, taskModels: { dialogue: model, extraction: model } });
    const files = ["embedding-model.yaml", "rerank-model.yaml", "vision-model.yaml", "task-models.yaml"];

    // The next run's page asks while another program holds the files.
    const { settings: next } = startRun();
    const release = files.map((file) => hold(modelFolder(file)));
    expect(next.readModelConfigForPages()).not.toHaveProperty("taskModels.dialogue");
    // The page saw none of the choices, so leaving them out must not remove them, here while their
    // files are still held.
    next.writeModelConfig({ keys });
    const withSlot = { keys, taskModels: { dispatch: model } };
    // The task models cannot be merged with a file that cannot be read. This is found out before
    // any key is written, so the empty key list deletes nothing.
    expect(() => next.writeModelConfig({ ...withSlot, keys: [] })).toThrow("没有保存任何改动");
    for (const letGo of release) letGo();
    // Adds dispatch beside dialogue and extraction, which the page has still not seen; the next
    // save changes dispatch alone.
    next.writeModelConfig(withSlot);
    next.writeModelConfig({ keys, taskModels: { dispatch: { ...model, thinking: "low" } } });
    const taskModels = { dialogue: model, extraction: model, dispatch: { ...model, thinking: "low" } };
    expect(next.readModelConfigForPages()).toMatchObject({ keys: [{ id: "key_001" }], ...choices, taskModels });

    // The read just before showed every choice, so this time leaving them out removes all four
    // files.
    next.writeModelConfig({ keys });
    expect(readdirSync(modelFolder())).toEqual(["keys"]);
  });

  it("is not disturbed by the copy of a key file that a sync program left, and removes it", () => {
    const { settings } = startRun();
    settings.writeModelConfig({ keys: [key(), key({ id: "key_002" })] });
    const copy = keyFile("key_001").replace("主力", "另一台电脑");
    // One copy sorts before key_001.yaml and the other after it, because a space comes before a
    // dot and an underscore after it. Neither the first nor the last file with an id can therefore
    // pass for the right one by luck.
    for (const name of ["key_001 (conflict)", "key_001_conflict"]) writeModelFile(`keys/${name}.yaml`, copy);

    const { keys } = settings.readModelConfigForPages();
    // Both keys carry the default name; the other computer's name would show that a copy had won.
    expect(keys.map(({ name }) => name)).toEqual(["主力", "主力"]);
    settings.writeModelConfig({ keys });
    expect(readdirSync(modelFolder("keys"))).toEqual(["key_001.yaml", "key_002.yaml"]);
    expect(startRun().apiKeys()).toEqual(["sk-secret", "sk-secret"]);
  });

  it("refuses two keys with one id", () => {
    const { settings } = startRun();
    settings.writeModelConfig({ keys: [key()] });
    // With two entries for one file the later would silently replace the earlier, so the save is
    // refused and the stored credential stays.
    expect(() => settings.writeModelConfig({ keys: [key(), key({ apiKey: "sk-other" })] })).toThrow("same id");
    expect(startRun().apiKeys()).toEqual(["sk-secret"]);
  });

  // An id becomes part of a file name, so one that leads out of the folder or names no file is
  // refused. The stored key is missing from this save, and the refusal must come before it is
  // deleted.
  it.each(["../escape", "a\\b", "..", ""])("refuses the key id %j before anything changes", (id) => {
    const { settings } = startRun();
    settings.writeModelConfig({ keys: [key()] });
    expect(() => settings.writeModelConfig({ keys: [key({ id })] })).toThrow("file name");
    expect(settings.readModelConfig().keys).toHaveLength(1);
  });
});

it("brings the keys of older versions over once", () => {
  // Of the three profiles only this one is taken: the others have no models or an id with a slash.
  // Its capabilities make the model an image model at first, and the catalogue turns it back into
  // text.
  writeModelFile(
    "profiles/one.yaml",
    "id: old\nbaseUrl: https://old.example\napiKey: sk-old\nmodels.0.id: gpt-4o\nmodels.0.capabilities: text,image\n",
  );
  writeModelFile("profiles/empty.yaml", "id: no-models\n");
  writeModelFile("profiles/path.yaml", "id: a/b\nmodels.0.id: gpt-4o\n");
  const { settings } = startRun();
  const migrated = { id: "old", name: "old", baseUrl: "https://old.example", apiKey: "sk-old", models: [model] };
  expect(settings.readModelConfig().keys).toMatchObject([migrated]);
  // The old folder stays where it is, so the keys folder alone tells that the step is done. Even
  // when emptied it prevents a second migration, which would bring deleted keys back.
  expect(readdirSync(modelFolder()).sort()).toEqual(["keys", "profiles"]);

  settings.writeModelConfig({ keys: [] });
  expect(settings.readModelConfig().keys).toEqual([]);
});
