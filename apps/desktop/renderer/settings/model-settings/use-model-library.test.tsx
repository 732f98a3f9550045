// @vitest-environment jsdom
import {
  type BrimelDesktop,
  type ListedModel,
  type ModelConfigSave,
  modelConfigSaveSchema,
} from "@tessary/shared-contracts";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { type AppStore, createAppStore } from "../../store/app-store";
import { useToastStore } from "../../store/toasts";
import { emptyModelDefaults, emptyModelPricing, type ModelEntryDraft, type ProviderKey } from "./key-draft";
import { type ModelLibrary, useModelLibrary } from "./use-model-library";

// React reads this flag to learn that updates are wrapped in `act`; without it every `act` here
// would log a warning.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);

const listed = (id: string): ListedModel => ({ id, alias: id.toUpperCase(), capability: "text" });
const model = (id: string): ModelEntryDraft => ({
  ...listed(id),
  enabled: true,
  extraBody: "",
  defaults: emptyModelDefaults,
  pricing: emptyModelPricing,
});
const stored = (id: string): ProviderKey => ({
  id,
  name: id,
  protocol: "openai-compatible",
  baseUrl: "http://127.0.0.1:9",
  apiKey: "",
  models: [{ ...listed("old"), enabled: true }],
});

/**
 * A hook runs only inside a component, so this one draws nothing and hands out what the hook
 * returned at each render.
 */
function Library({ store, onDraw }: { store: AppStore; onDraw: (library: ModelLibrary) => void }) {
  onDraw(useModelLibrary(store, (key) => key));
  return null;
}

/** The library of a window in which `keys` are stored. Whatever breaks a rule of the stored form is refused. */
async function showLibrary(keys: ProviderKey[], members: Partial<BrimelDesktop> = {}) {
  // Stands for what is on disk. `members` may replace the load and save below, or add calls such
  // as `listRemoteModels`.
  let storedConfig: ModelConfigSave = { keys };
  const desktop: Partial<BrimelDesktop> = {
    loadModelConfig: async () => storedConfig,
    saveModelConfig: async (config) => {
      // The parse throws before the assignment, so a refused configuration leaves the stored one
      // as it was, and the caller gets a rejected promise.
      storedConfig = modelConfigSaveSchema.parse(config);
    },
    ...members,
  };
  const store = createAppStore(desktop as BrimelDesktop);
  await store.getState().loadModelConfig();
  let library: ModelLibrary | undefined;
  const hold = (drawn: ModelLibrary) => {
    library = drawn;
  };
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Library store={store} onDraw={hold} />));
  // Read anew for each step: the functions of an earlier render still see the draft and the
  // opening of that render.
  const now = () => library as ModelLibrary;
  // The awaited `act` lets the state updates settle before the next expectation. The work gets the
  // library of the latest render, and its result is thrown away.
  return { store, now, run: (work: (library: ModelLibrary) => unknown) => act(async () => void (await work(now()))) };
}

test("what a provider offers never lands in another one that was opened meanwhile", async () => {
  // Each request puts its own `resolve` here, so a call of `answer` settles the latest request, at
  // the moment the test chooses.
  let answer: (models: ListedModel[]) => void = () => undefined;
  const listRemoteModels = () =>
    new Promise<ListedModel[]>((resolve) => {
      answer = resolve;
    });
  const { now, run } = await showLibrary([stored("key_001"), stored("key_002")], { listRemoteModels });

  await run(({ selectKey, keys }) => selectKey(keys[0] as ProviderKey));
  // Not returned to `run`, which would otherwise wait for an answer that is given only in a later
  // step.
  await run(({ refreshModels }) => void refreshModels());
  expect(now().refreshing).toBe(true);
  await run(({ selectKey, keys }) => selectKey(keys[1] as ProviderKey));
  expect(now().refreshing, "the other one can be refreshed at once").toBe(false);
  // This answers the request made for key_001 while key_002 is open. The opening has moved on by
  // one, so neither models nor a notice may arrive.
  await run(() => answer([listed("new")]));
  expect(now()).toMatchObject({ dirty: false, notice: null });

  await run(({ refreshModels }) => void refreshModels());
  // The same id listed twice becomes one row. It comes in disabled, and "old", which the provider
  // did not list, stays enabled.
  await run(() => answer([listed("new"), listed("new")]));
  expect(now().draft.models.map(({ id, enabled }) => [id, enabled])).toEqual([
    ["old", true],
    ["new", false],
  ]);
});

test("a new provider is entered once, and never takes over the work of a deleted one", async () => {
  const { store, now, run } = await showLibrary([stored("key_001"), stored("key_002")]);
  // Two ids are in use without a provider behind them at the end: key_002 is deleted but still
  // named by the dialogue task, and key_003 is named only by the vision model. The new provider
  // must therefore become key_004.
  const ref = { keyId: "key_002", modelId: "old" };
  const { modelConfig, setModelConfig } = store.getState();
  await setModelConfig({ ...modelConfig, taskModels: { dialogue: ref }, visionModel: { ...ref, keyId: "key_003" } });

  await run(({ requestDelete }) => requestDelete("key_002"));
  await run(({ confirmDelete }) => confirmDelete());
  await run(({ startNewKey }) => startNewKey());
  await run(({ updateDraft }) => updateDraft({ name: "墨池", baseUrl: "http://127.0.0.1:9", models: [model("m")] }));
  // Both calls come from the same render. The first sets its mark before it waits for anything, so
  // the second finds the mark and returns.
  await run(({ applyDraft }) => Promise.all([applyDraft(), applyDraft()]));
  expect(store.getState().modelConfig.keys.map(({ id }) => id)).toEqual(["key_001", "key_004"]);
  expect(store.getState().modelConfig.taskModels).toEqual({ dialogue: ref });
  expect(now()).toMatchObject({ editorMode: "editing", dirty: false, draft: { id: "key_004" } });
});

test("a refused save changes nothing but says so, and the next one goes through", async () => {
  const { store, now, run } = await showLibrary([stored("key_001")]);
  await run(({ selectKey, keys }) => selectKey(keys[0] as ProviderKey));
  // The check of the draft lets this header value through, so the refusal comes from the save
  // itself and its way back is what gets tested.
  const unsendable = [{ row: 0, name: "x-tag", value: "\u0000" }];
  await run(({ updateDraft }) => updateDraft({ customHeaders: unsendable, apiKey: "sk-new" }));
  await run(({ applyDraft }) => applyDraft());
  expect(now()).toMatchObject({
    notice: "settings.modelSaveRejected",
    draft: { customHeaders: unsendable, apiKey: "sk-new" },
  });
  expect(store.getState().modelConfig.keys).toEqual([stored("key_001")]);
  expect(store.getState().outputEntries[0]?.message).toBe("Model config save rejected");
  // The refusal is logged in detail, but the key just typed must not end up in the log.
  expect(store.getState().outputEntries[0]?.detail).not.toContain("sk-new");
  expect(useToastStore.getState().toasts.at(-1)?.level).toBe("error");

  // Also shows that the refused save has released its mark; otherwise this press would be ignored.
  await run(({ updateDraft }) => updateDraft({ customHeaders: [], baseUrl: "http://127.0.0.1:10/" }));
  // Typed while the save is under way: it is not applied yet, and stays.
  await run(({ applyDraft, updateDraft }) => {
    // The save works on the draft of this render. The new name makes another draft object, so the
    // stored name stays key_001 while the editor keeps the typed one and counts as dirty.
    const applied = applyDraft();
    updateDraft({ name: "改名" });
    return applied;
  });
  expect(store.getState().modelConfig.keys[0]).toMatchObject({ baseUrl: "http://127.0.0.1:10", name: "key_001" });
  expect(now()).toMatchObject({ notice: null, dirty: true, draft: { name: "改名" } });
});

// An empty address and two without a scheme. The last one is the tricky one: a standard URL parser
// reads "localhost:" as the scheme, so parsing without an error proves nothing.
test.each(["", "127.0.0.1:11434", "localhost:11434/v1"])(
  "the address %j is neither asked nor stored",
  async (baseUrl) => {
    const listRemoteModels = vi.fn(async () => []);
    const { store, now, run } = await showLibrary([], { listRemoteModels });
    await run(({ startNewKey }) => startNewKey());
    // Key and model are filled in, so that the address is the only thing left to refuse.
    await run(({ updateDraft }) => updateDraft({ baseUrl, apiKey: "sk", models: [model("m")] }));
    await run(({ refreshModels }) => refreshModels());
    await run(({ applyDraft }) => applyDraft());
    // An empty address is stopped as a missing field before a request is built, an incomplete one
    // only by the address check. Applying has one answer for both.
    expect(now().refreshError).toBe(baseUrl ? "errors.addressIncomplete" : "settings.missingUrlOrKey");
    expect(now().notice).toBe("errors.addressIncomplete");
    expect(listRemoteModels).not.toHaveBeenCalled();
    expect(store.getState().modelConfig.keys).toEqual([]);
  },
);
