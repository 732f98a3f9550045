// @vitest-environment jsdom
import type { DeconCreateInput } from "@tessary/shared-contracts";
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { FileTab } from "../store/file-tabs/file-tab";
import { useToastStore } from "../store/toasts";
import { useAppStore } from "../store/use-app-store";
import { DeconNewJobWizard } from "./new-job-wizard";

/**
 * Hoisted code runs before the imports are evaluated, so the bridge is on `window` by the time the
 * store module loads.
 */
const asked = vi.hoisted(() => {
  const asked: DeconCreateInput[] = [];
  const novel = {
    materialId: "mat-1",
    name: "雾中灯塔",
    status: "ready",
    chapterCount: 400,
    chapterConfidence: "high",
  };
  // The window's store takes it over when it is loaded.
  const brimelDesktop = {
    listMaterials: async () => [novel],
    // The input is recorded first and then refused. The wizard therefore stays on its form, and
    // one test can ask several times.
    deconCreate: async (input: DeconCreateInput) => {
      asked.push(input);
      return { ok: false, error: "inflight-exists", message: "已有进行中的拆解" };
    },
  };
  Object.assign(window, { brimelDesktop });
  return asked;
});

let root: Root;
beforeEach(async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // Emptied in place, because the stub above pushes into this same array.
  asked.length = 0;
  useToastStore.setState({ toasts: [] });
  useAppStore.setState({ resolvedLocale: "zh-CN", openFiles: [] });
  root = createRoot(document.body.appendChild(document.createElement("div")));
  await act(async () => root.render(<DeconNewJobWizard onClose={() => undefined} />));
  // A novel is chosen before each test, since the create button stays disabled without one.
  await act(async () => document.querySelector<HTMLElement>("[role=combobox]")?.click());
  const novel = [...document.querySelectorAll<HTMLElement>("[role=option]")].find((o) =>
    o.textContent?.includes("雾中灯塔"),
  );
  await act(async () => novel?.click());
});
afterEach(() => act(() => root.unmount()));

const create = () =>
  act(async () => [...document.querySelectorAll("button")].find((b) => b.textContent === "创建并预估成本")?.click());
const type = (text: string) =>
  act(() => {
    // React overrides `value` on the element itself to track changes. Going through the setter of
    // the prototype leaves that record old, so the input event counts as a real change and the
    // handler runs.
    const budget = document.querySelector("input[inputmode=numeric]") as HTMLInputElement;
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(budget, text);
    budget.dispatchEvent(new Event("input", { bubbles: true }));
  });
const lastToast = () => useToastStore.getState().toasts.at(-1)?.message;

it("never takes a budget that it cannot read for none", async () => {
  for (const text of ["30万", "1e", "0"]) {
    type(text);
    await create();
  }
  expect(asked).toEqual([]);
  // `Number` cannot read the full-width comma, so it must be gone before the text is parsed. What
  // remains, 250000.6, is rounded to 250001.
  type("250，000.6");
  await create();
  type("");
  await create();
  // Two requests and no more: the three unreadable texts sent nothing, and the empty one left
  // `budget` out.
  expect(asked.map(({ budget }) => budget)).toEqual([{ totalTokens: 250_001 }, undefined]);
  expect(lastToast()).toBe("创建失败：已有进行中的拆解");
});

it("asks for nothing while the text of a material cannot be saved", async () => {
  const path = "/长夜/materials/.derived/mat-1.md";
  // Unsaved content together with a change from outside: the save before the request has to fail,
  // and the toast names the file.
  const tab = { path, name: "mat-1.md", kind: "text", content: "新", savedContent: "旧", externalState: "changed" };
  useAppStore.setState({ openFiles: [tab as unknown as FileTab] });
  await create();
  expect(asked).toEqual([]);
  expect(lastToast()).toContain("mat-1.md");
});
