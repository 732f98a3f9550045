// @vitest-environment jsdom
import type { VisionCanaryReply } from "@tessary/shared-contracts";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { translate } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { VisionSection } from "./vision-section";

// Hoisted above the imports, since the store takes the bridge from the window while it is being
// loaded.
vi.hoisted(() => {
  const unseen =
    "视觉探针未通过：模型回复「猫」不包含图中的「鲸」——该端点很可能静默剥离了图片（剥图=幻觉风险），请更换视觉模型或改用手动模式。";
  // The message is Chinese and the window English, so the assertion below passes only if the
  // component translates the reply.
  const reply: VisionCanaryReply = { ok: false, reason: "silent-strip", message: unseen };
  // The window's store takes it over when it is loaded.
  Object.assign(window, { brimelDesktop: { canaryProbeVision: async () => reply } });
});

it("says in the language of the window why a model does not see", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const visionModel = { keyId: "k", modelId: "m" };
  // Without a chosen model the test button is disabled, and the click would start nothing.
  useAppStore.setState(({ modelConfig }) => ({ modelConfig: { ...modelConfig, visionModel } }));
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  act(() => root.render(<VisionSection t={(key, values) => translate("en-US", key, values)} />));
  // The asynchronous act lets the awaited reply settle and be drawn before the alert is looked
  // for.
  await act(async () => page.querySelector("button")?.click());
  expect(page.querySelector('[role="alert"]')?.textContent).toContain("The model did not recognise the word");
  act(() => root.unmount());
});
