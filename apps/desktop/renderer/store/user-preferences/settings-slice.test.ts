/*
 * Checks how settings travel between the store, the page's state and what the desktop keeps. Three
 * tests run on an application started in a temporary home, and a second start in the same home
 * stands for the next launch; the last test uses a hand-made desktop, whose answers it can hold
 * back. `setPreferences` returns before anything is saved, so the tests await an empty
 * `changePreferences` to get behind the waiting saves before they look at what was stored.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { createAppStore } from "../app-store";
import { changePreferences } from "./change-preferences";

/**
 * The quit is registered at the start, so it also runs when an expectation fails.
 */
async function startStore(home: string) {
  const { store, desktop, application } = await startStoreInMemory(home);
  onTestFinished(() => void application.quit());
  return { store, desktop };
}

/**
 * Quitting is not awaited, so files of the home may still be in use when it is deleted; `rm` then
 * tries again.
 */
async function temporaryHome() {
  const home = await mkdtemp(join(tmpdir(), "preferences-"));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  return home;
}

test("every setting is back at the next start, beside what others stored", async () => {
  const home = await temporaryHome();
  const first = await startStore(home);
  await changePreferences(first.desktop, { budgetHardCny: 40, usageRetentionDays: 30, readingFontFamily: "KaiTi" });
  await first.store.getState().loadUserPreferences();
  // The store loaded before this change and does not know of it. The goal survives because a save
  // carries what was set through the store, not all that the store holds.
  await changePreferences(first.desktop, { wordCountGoal: 900 }); // such as by hand, in the file
  const { setPreferences } = first.store.getState();
  setPreferences({ theme: "dark", locale: "fr-FR", readingFontFamily: "", autoSaveEnabled: false });
  setPreferences({ contextCompaction: { redlinePercent: 49.6 }, interfaceScale: 2 });
  setPreferences({ wallpaperOpacity: 0, wallpaperFrostBlur: 12.5 });

  // What comes out is not what went in: 49.6 and 12.5 are rounded to 50 and 13, the opacity 0 is
  // raised to 0.1, the scale 2 is lowered to 1.3, and the French locale resolves to English texts.
  const chosen = {
    theme: "dark",
    locale: "fr-FR",
    resolvedLocale: "en-US",
    readingFontFamily: "",
    contextRedlinePercent: 50,
    wallpaperOpacity: 0.1,
    wallpaperFrostBlur: 13,
    interfaceScale: 1.3,
    autoSaveEnabled: false,
  };
  expect(first.store.getState()).toMatchObject(chosen);
  await changePreferences(first.desktop, {}); // behind all of them

  const next = await startStore(home);
  await next.store.getState().loadUserPreferences();
  expect(next.store.getState()).toMatchObject(chosen);
  const stored = await next.desktop.loadUserPreferences();
  expect(stored).toMatchObject({ budgetHardCny: 40, usageRetentionDays: 30, wordCountGoal: 900 });
  // The empty font has taken the stored "KaiTi" away: the store shows "", the stored preferences
  // have no such entry.
  expect(stored.readingFontFamily).toBeUndefined();
});

test("a setting changed before the preferences have arrived stays, and saves no defaults", async () => {
  const home = await temporaryHome();
  const { store, desktop } = await startStore(home);
  await changePreferences(desktop, { theme: "light", spellCheck: true, wordCountGoal: 2000 });

  // Not awaited, so that the change below is made while the answer is still on its way. The
  // author's changes are laid over whatever arrives, and "dark" wins over the stored "light".
  const arriving = store.getState().loadUserPreferences();
  store.getState().setPreferences({ theme: "dark" });
  await changePreferences(desktop, {});
  expect(await desktop.loadUserPreferences()).toMatchObject({ theme: "dark", spellCheck: true, wordCountGoal: 2000 });
  await arriving;
  expect(store.getState()).toMatchObject({ theme: "dark", spellCheck: true, wordCountGoal: 2000 });
});

test("a refused model configuration leaves the window with the stored one", async () => {
  const { store } = await startStore(await temporaryHome());
  const key = { id: "k", name: "本地", protocol: "openai-compatible", baseUrl: "http://127.0.0.1:9/v1" } as const;
  await store.getState().setModelConfig({ keys: [{ ...key, apiKey: "secret", models: [] }] });

  const refused = { keys: [{ ...key, apiKey: "", baseUrl: "no address", models: [] }] };
  await expect(store.getState().setModelConfig(refused)).rejects.toThrow();
  // The refused address was in the state until the save failed. The key is empty because the
  // loaded configuration does not give it out.
  expect(store.getState().modelConfig.keys[0]).toMatchObject({ baseUrl: key.baseUrl, apiKey: "" });
});

test("while a slider moves, its steps share their writes; a request without an answer holds up no later change", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const saved: unknown[] = [];
  let isStuck = false;
  const desktop = {
    // Answers the same each time and remembers no save, so every entry of `saved` shows one write
    // by itself.
    loadUserPreferences: () => (isStuck ? new Promise(() => undefined) : Promise.resolve({ budgetHardCny: 40 })),
    saveUserPreferences: async (preferences: object) => saved.push(preferences),
  } as unknown as BrimelDesktop;
  const store = createAppStore(desktop);
  for (let redlinePercent = 60; redlinePercent <= 90; redlinePercent++) {
    store.getState().setPreferences({ contextCompaction: { redlinePercent } });
  }
  await changePreferences(desktop, {});
  // The slider made 31 changes. The empty change behind them is a write of its own and comes last,
  // which puts the slider's final 90 second to last.
  expect(saved.length).toBeLessThan(4);
  expect(saved.at(-1)).toMatchObject({ budgetHardCny: 40 });
  expect(saved.at(-2)).toMatchObject({ contextCompaction: { redlinePercent: 90 } });

  isStuck = true;
  // The expectation is attached before the clock moves, so that the rejection finds a handler.
  const stuck = expect(changePreferences(desktop, { spellCheck: true })).rejects.toThrow("no answer");
  const next = changePreferences(desktop, { spellCheck: false });
  // Lets the first request begin while `isStuck` still holds; the second one then reads it as
  // false.
  await vi.advanceTimersByTimeAsync(0);
  isStuck = false;
  await vi.advanceTimersByTimeAsync(5000);
  await Promise.all([stuck, next]);
  expect(saved.at(-1)).toMatchObject({ spellCheck: false });
});
