/*
 * Asks the research settings channels of a whole application in memory, whose home is a temporary
 * folder. Both tests share this one application and what it has saved, so each saves a config of
 * its own before it looks at anything.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ResearchConfigSave } from "@tessary/shared-contracts";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";

const home = mkdtempSync(join(tmpdir(), "research-channels-"));
let application: ApplicationInMemory;
beforeAll(async () => {
  application = await startApplicationInMemory(home);
});
// The application quits first, since its home is the folder that goes next.
afterAll(() => {
  application.quit();
  rmSync(home, { recursive: true });
});

it("saves all research settings or none, and never shows a key to a page", async () => {
  const { ask } = application;
  const config: ResearchConfigSave = {
    net: { proxyMode: "off" },
    search: { searxngLocalhostProbe: false, searxngUrls: ["http://192.168.1.5:8080"], tavilyApiKey: "tvly-1" },
    docParser: { type: "mineru", baseUrl: "http://192.168.1.6:8000/" },
  };
  await ask("research:save-config", config);
  const shown = await ask("research:load-config");
  expect(shown).toMatchObject({
    net: config.net,
    docParser: config.docParser,
    search: { searxngUrls: config.search.searxngUrls, tavilyApiKey: "", tavilyApiKeySet: true, bochaApiKeySet: false },
    wikiPresets: [{ id: "moegirl-cn", searchKind: "opensearch" }, { id: "moegirl-uk" }],
  });
  // This searches the whole view, so the key may not turn up under some other field either.
  expect(JSON.stringify(shown)).not.toContain("tvly-1");

  // Only net is wrong here. The search part is valid and differs from what is saved, so a save
  // that wrote it before checking net would show up in the load below as a changed probe setting.
  const wrong = { ...config, search: { searxngLocalhostProbe: true }, net: { proxyMode: "custom" as const } };
  await expect(ask("research:save-config", wrong)).rejects.toThrow("custom 代理模式必须配置 proxyUrl");
  expect(await ask("research:load-config")).toEqual(shown);
  // A null removes the stored key, which turns its flag from true to false.
  await ask("research:save-config", { ...config, search: { searxngLocalhostProbe: false, tavilyApiKey: null } });
  expect((await ask("research:load-config")).search).toMatchObject({ tavilyApiKeySet: false });
});

it("tells the settings page whether what is configured works", async () => {
  const { ask } = application;
  const config = { net: { proxyMode: "off" as const }, search: { searxngLocalhostProbe: false }, docParser: {} };
  await ask("research:save-config", config);
  expect(await ask("research:probe-doc-parser")).toMatchObject({
    ok: false,
    detail: expect.stringContaining("未配置"),
  });
  // No key with this id has been set up, so the trial ends at resolving the reference, and that
  // comes back as a value instead of a rejection.
  const canary = await ask("research:canary-vision", { keyId: "lost", modelId: "seer" });
  expect(canary).toMatchObject({ ok: false, reason: "resolve-failed" });
});
