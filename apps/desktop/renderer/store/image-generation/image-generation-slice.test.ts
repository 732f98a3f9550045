/*
 * Tests the parameter rules on their own, then the store that applies them. Each test gets a fresh
 * local storage and fake timers. A restart is played by creating another store over the same local
 * storage, so what one store wrote is what the next one comes up with. Parameters reach the
 * storage through a timer, so a test has to run the timers before it reads them back; prompt and
 * results are written at once.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import { runProjectResets } from "../project-reset";
import { type ImageFamily, paramsToRequestPayload, parseSizeString, sanitizeParams } from "./image-families";

beforeEach(() => {
  installLocalStorage();
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * The store reads local storage while it is created, so whatever a test wants to find in it has to
 * be stored before this call.
 */
const openWindow = () =>
  createAppStore({ listAgentSessions: async () => ({ sessions: [] }) } as unknown as BrimelDesktop);
const kept = () => JSON.parse(localStorage.getItem("imageGenParams") ?? "null");

// A custom size is kept as typed, spaces and capital X included, and 3.7 is rounded down to 3. An
// n of 0 counts as not given and becomes 1. For gpt-image-1, 1600x900 is no preset and custom
// sizes are not taken, so the first preset "auto" steps in; 140.5 is cut to 100.
it.each<[ImageFamily, object, object]>([
  ["gpt-image-2", { size: " 1600 X 900 ", n: 3.7 }, { size: " 1600 X 900 ", n: 3 }],
  ["gpt-image-2", { n: 0, background: "transparent" }, { n: 1, background: "auto" }],
  [
    "gpt-image-1",
    { size: "1600x900", n: 25, outputCompression: 140.5 },
    { size: "auto", n: 10, outputCompression: 100 },
  ],
  ["gpt-image-1", { size: 7, n: Number.NaN, outputFormat: "bmp" }, { size: "auto", n: 1, outputFormat: "png" }],
])("%s takes of %o what it knows", (family, given, expected) => {
  expect(sanitizeParams(given, family)).toMatchObject(expected);
});

it("sends only what the model takes and the format needs", () => {
  const params = { size: "auto", n: 1, quality: "high", outputFormat: "png", outputCompression: 80, user: "" };
  expect(paramsToRequestPayload(params, "gpt-image-1")).toEqual({
    size: "auto",
    n: 1,
    quality: "high",
    outputFormat: "png",
  });
  // The same 80 goes out for webp but not for png, which loses no detail. The fallback family has
  // no choices at all, so quality and format disappear too.
  const asWebp = { ...params, outputFormat: "webp" };
  expect(paramsToRequestPayload(asWebp, "gpt-image-1")).toMatchObject({ outputCompression: 80 });
  expect(paramsToRequestPayload(asWebp, "fallback")).toEqual({ size: "auto", n: 1 });
  expect([parseSizeString("1600x900"), parseSizeString("1600x")]).toEqual([{ width: 1600, height: 900 }, null]);
});

// Version 1 has no `customSize`, so it is worked out from the size. "constructor" is inherited by
// every object but is no family of its own, hence the fallback, which refuses the stored
// `customSize`. Version 3 is unknown and gives way to the defaults.
it.each([
  [{ version: 1, family: "gpt-image-2", params: { size: "1600x900" } }, "gpt-image-2", "1600x900", true],
  [{ version: 1, family: "gpt-image-1", params: { size: "1600x900" } }, "gpt-image-1", "auto", false],
  [{ version: 2, family: "constructor", params: {}, customSize: true }, "fallback", "1024x1024", false],
  [{ version: 3, family: "fallback", params: {} }, "gpt-image-2", "auto", false],
])("comes up with %o as far as it is sound", (stored, imageGenFamily, size, imageGenCustomSize) => {
  localStorage.setItem("imageGenParams", JSON.stringify(stored));
  expect(openWindow().getState()).toMatchObject({ imageGenFamily, imageGenParams: { size }, imageGenCustomSize });
});

it("follows the chosen model, and writes once for quick changes", () => {
  const { getState } = openWindow();
  const write = vi.spyOn(localStorage, "setItem");
  getState().setImageGenCustomDimensions(0, -5);
  expect(getState()).toMatchObject({ imageGenCustomSize: true, imageGenParams: { size: "1x1" } });
  getState().setImageGenParam("size", "2048x2048");
  // The name is trimmed and lower-cased before it is matched. gpt-image-1 has no 2048x2048, so the
  // size becomes "auto", and going back to gpt-image-2 does not bring the old size back.
  getState().reconcileImageGenForModel(" GPT-image-1-mini ");
  getState().reconcileImageGenForModel("gpt-image-2");
  expect(write).not.toHaveBeenCalled();
  vi.runAllTimers();
  expect(write).toHaveBeenCalledOnce();
  expect(kept()).toMatchObject({ version: 2, family: "gpt-image-2", params: { size: "auto" }, customSize: false });
});

it("keeps prompt and results for the project that opens again after a restart, and for no other", () => {
  const result = { id: "1-0", prompt: "灯塔", tempRelativePath: "a.png", mimeType: "image/png", source: "generated" };
  const project = { path: "/书/长夜", name: "长夜", type: "novel" } as const;
  localStorage.setItem("last_project", JSON.stringify(project));
  openWindow().getState().prependImageGenResults([result]);
  openWindow().getState().setImageGenPrompt("海上的灯塔");

  const window = openWindow();
  window.setState({ currentProject: project });
  runProjectResets();
  expect(window.getState()).toMatchObject({ imageGenPrompt: "海上的灯塔", imageGenResultsMeta: [result] });
  // The first reset has used up the remembered project, so this one clears both, in the storage as
  // well.
  window.setState({ currentProject: { ...project, path: "/书/晴日" } });
  runProjectResets();
  expect(window.getState()).toMatchObject({ imageGenPrompt: "", imageGenResultsMeta: [] });
  expect(openWindow().getState().imageGenResultsMeta).toEqual([]);
});
