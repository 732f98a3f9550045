/*
 * Sends log messages from a simulated page through the real channel registration and compares what
 * the recorded log receives.
 */
import { createMemoryPlatform } from "@tessary/desktop-host";
import { expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDesktopChannels } from "../channels/desktop-channels";
import { registerLogIpc } from "./log-channels";

it("writes down what pages say, at the levels that there are", async () => {
  const platform = createMemoryPlatform({ facts: { userDataDir: "", documentsDir: "" } });
  const { log, entries } = createRecordedLog();
  registerLogIpc(createDesktopChannels(platform.messages), log, platform.system);
  await platform.windows.open({
    pages: { kind: "dev-server", address: "" },
    title: "",
    background: "",
    scale: 1,
    bridge: "",
  });

  await platform.page.request("log:write", { level: "error", message: "保存失败", meta: { chapter: 3 } });
  // "trace" is not among the accepted levels, so the entry is expected at 30, pino's number for
  // info, while the error above keeps its 50.
  await platform.page.request("log:write", { level: "trace", message: "opened" });
  expect(entries).toMatchObject([
    { level: 50, source: "renderer", chapter: 3, msg: "保存失败" },
    { level: 30, source: "renderer", msg: "opened" },
  ]);
});
