import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ProxyChoice } from "@tessary/desktop-host";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createResearchProxy } from "./research-proxy";

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "research-proxy-"));
});
afterEach(() => rmSync(home, { recursive: true }));

function prepare() {
  const setProxy = vi.fn(async (_proxy: ProxyChoice) => undefined);
  const { log, entries } = createRecordedLog();
  return { setProxy, entries, proxy: createResearchProxy({ home, research: { setProxy }, log }) };
}
const file = () => join(home, ".brimel", "model", "research-net.yaml");

it("applies a setting when it is saved, and again at the next start", async () => {
  const { proxy, setProxy } = prepare();
  // No file exists yet, and the system's proxy is what then applies.
  await proxy.applyResearchProxyFromDisk();
  expect(setProxy).toHaveBeenLastCalledWith("system");

  proxy.writeResearchNetConfig({
    proxyMode: "custom",
    proxyUrl: " socks5://proxy:1080 ",
    proxyBypass: " books.example ",
  });
  // Server and bypass are trimmed, and the local addresses are put before the author's own. The
  // call is seen without awaiting, so it is made before the save returns.
  const custom = { server: "socks5://proxy:1080", bypass: "localhost,127.0.0.1,::1,books.example" };
  expect(setProxy).toHaveBeenLastCalledWith(custom);
  // An address of blanks is refused before the file changes, as the next start still finds the
  // earlier one.
  expect(() => proxy.writeResearchNetConfig({ proxyMode: "custom", proxyUrl: " " })).toThrow();
  const nextStart = prepare();
  await nextStart.proxy.applyResearchProxyFromDisk();
  expect(nextStart.setProxy).toHaveBeenCalledWith(custom);

  proxy.writeResearchNetConfig({ proxyMode: "off" });
  expect(setProxy).toHaveBeenLastCalledWith("direct");
  expect(readFileSync(file(), "utf8")).toBe("proxyMode: off\n");
});

it("takes a file that makes no sense for the system's proxy, and survives a change that fails", async () => {
  const { proxy, setProxy, entries } = prepare();
  proxy.writeResearchNetConfig({ proxyMode: "off" });
  // Custom mode without an address cannot be applied.
  writeFileSync(file(), "proxyMode: custom\n");
  expect(proxy.readResearchNetConfig()).toEqual({ proxyMode: "system" });

  // The rejection must end in a log entry; if it were passed on, the awaited call below would fail
  // the test.
  setProxy.mockRejectedValueOnce(new Error("no browser"));
  await proxy.applyResearchProxyFromDisk();
  expect(entries).toMatchObject([{ mode: "system", msg: expect.stringContaining("keeps the previous proxy state") }]);
});
