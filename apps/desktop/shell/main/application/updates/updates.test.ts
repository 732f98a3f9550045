/*
 * Drives the update code through the channels that pages use, on an in-memory platform that
 * reports version 1.5.3. Apart from the ordering of versions, each case sets up its own running
 * build with a fake fetch or a fake updater, acts as the page or as the start, and compares the
 * answers and the events that the page heard. The temporary home folder is shared and goes away
 * after the last case.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryPlatform, type Updater, type UpdaterEvents } from "@tessary/desktop-host";
import { afterAll, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDesktopChannels } from "../../ground/channels/desktop-channels";
import { compareSemver } from "./compare-versions";
import { registerUpdateIpc } from "./update-channels";
import { createUpdates } from "./updates";

const home = mkdtempSync(join(tmpdir(), "updates-"));
afterAll(() => rmSync(home, { recursive: true }));

const RELEASE_PAGE = "https://github.com/studio/tessary/releases/latest";

interface Build {
  packaged?: boolean;
  repository?: string;
  updater?: Updater;
  fetchReply?: typeof fetch;
}

/**
 * The defaults describe a packaged build with a repository and no updater, so a check goes through
 * fetchReply unless the case passes something else.
 */
async function runningBuild({ packaged = true, repository = "studio/tessary", updater, fetchReply = fetch }: Build) {
  const facts = { userDataDir: home, documentsDir: home, version: "1.5.3", packaged };
  const platform = Object.assign(createMemoryPlatform({ facts }), { updater });
  const channels = createDesktopChannels(platform.messages);
  const { log } = createRecordedLog();
  const updates = createUpdates({ platform, channels, log, repository, fetchReply });
  registerUpdateIpc(channels, updates, platform.app.facts.version);
  await platform.windows.open({
    pages: { kind: "dev-server", address: "" },
    title: "",
    background: "",
    scale: 1,
    bridge: "",
  });
  // Reads the list at the moment of the call, so a case gets what the page has heard up to then.
  const events = () => platform.page.heard.map(({ payload }) => payload);
  return { platform, updates, events, check: () => platform.page.request("update:check") };
}

/**
 * A new Response for each call, because a body can be read only once.
 */
const answering = (release: unknown, status = 200) =>
  vi.fn<typeof fetch>(async () => Response.json(release, { status }));

it("orders versions by their numbers", () => {
  // Compared as text, "1.10.0" would come before "1.9.9"; as numbers, 10 beats 9 in the second
  // part.
  expect(Math.sign(compareSemver("1.10.0", "1.9.9"))).toBe(1);
  // The missing third part counts as 0, so 1.2 is older than 1.2.1.
  expect(Math.sign(compareSemver("v1.2", "1.2.1"))).toBe(-1);
  // Spaces, a "v" in either case and everything from the hyphen on are dropped, and a missing part
  // equals 0.
  for (const same of ["v1.2.0", "1.2", " V1.2.0-beta.1 "]) expect(compareSemver(same, "1.2.0")).toBe(0);
});

// Four good replies: 2.0.0 raises the first number and is major; a release without a tag is known
// by its name, and a null body gives no notes; 1.5.3-rc.1 compares as equal yet keeps its suffix
// in the answer; an empty reply falls back to the current version.
it.each([
  [
    { tag_name: "v2.0.0", body: "新的大纲页" },
    {
      status: "available",
      latestVersion: "2.0.0",
      isMajor: true,
      releaseNotes: "新的大纲页",
      downloadUrl: RELEASE_PAGE,
      manual: true,
    },
  ],
  [
    { name: "1.6.0", body: null },
    { status: "available", latestVersion: "1.6.0", isMajor: false, downloadUrl: RELEASE_PAGE, manual: true },
  ],
  [{ tag_name: "v1.5.3-rc.1" }, { status: "up-to-date", latestVersion: "1.5.3-rc.1" }],
  [{}, { status: "up-to-date", latestVersion: "1.5.3" }],
])("compares itself with the published release %j", async (release, result) => {
  const { check } = await runningBuild({ fetchReply: answering(release) });
  expect(await check()).toEqual({ currentVersion: "1.5.3", ...result });
});

// A refusal comes back as a reply that is not ok, a lost connection as a rejected promise that
// checkForUpdate catches; the page gets the same shape for both.
it("reports a failed check as a result", async () => {
  const refused = await runningBuild({ fetchReply: answering({}, 403) });
  expect(await refused.check()).toEqual({ status: "error", message: "GitHub API 403" });
  const offline = await runningBuild({ fetchReply: () => Promise.reject(new Error("getaddrinfo ENOTFOUND")) });
  expect(await offline.check()).toEqual({ status: "error", message: "getaddrinfo ENOTFOUND" });
});

it("tells the pages at start of a newer release alone, and leads to its page", async () => {
  const newer = await runningBuild({ fetchReply: answering({ tag_name: "1.6.0" }) });
  await newer.updates.checkForUpdateOnStartup();
  expect(newer.events()).toMatchObject([{ type: "available", latestVersion: "1.6.0", manual: true }]);
  // With no updater there is nothing to download here, so the request opens the release page.
  await newer.platform.page.request("update:download");
  expect(newer.platform.author.opened).toEqual([RELEASE_PAGE]);

  const same = await runningBuild({ fetchReply: answering({ tag_name: "1.5.3" }) });
  await same.updates.checkForUpdateOnStartup();
  expect(same.events()).toEqual([]);
});

it.each([{ packaged: false }, { repository: "" }])("asks nobody when there are no releases: %j", async (build) => {
  // Version 9.0.0 would be offered if it were ever fetched, so the "dev" answer shows that the
  // check ends earlier.
  const fetchReply = answering({ tag_name: "9.0.0" });
  const { check, updates, platform } = await runningBuild({ ...build, fetchReply });
  expect(await check()).toEqual({ status: "dev", currentVersion: "1.5.3" });
  await updates.checkForUpdateOnStartup();
  expect(fetchReply).not.toHaveBeenCalled();
  expect(await platform.page.request("app:get-version")).toBe("1.5.3");
});

it("lets an installed build replace itself and passes on what the updater says", async () => {
  // Only the presence of this file is tested before the updater is used, so it may be empty.
  writeFileSync(join(home, "app-update.yml"), "");
  // Keeps one listener per event, through which the fake updater speaks during check and download.
  const listeners: Partial<UpdaterEvents> = {};
  const updater: Updater = {
    on(event, listener) {
      listeners[event] = listener;
      return () => undefined;
    },
    async check() {
      listeners.available?.({ version: "2.0.0", notes: "…" });
      return { version: "2.0.0" };
    },
    async download() {
      listeners.progress?.(41.6);
      listeners.downloaded?.({ version: "2.0.0" });
    },
    installAndQuit: vi.fn(),
  };
  const { check, events, platform } = await runningBuild({ updater });

  // No notes here: the answer is built from what check returns, which has only a version, while
  // the event below carries the notes.
  expect(await check()).toEqual({
    status: "available",
    currentVersion: "1.5.3",
    latestVersion: "2.0.0",
    isMajor: true,
    downloadUrl: RELEASE_PAGE,
  });
  await platform.page.request("update:download");
  // An empty message makes the fallback text "Update error" appear in the last event.
  listeners.failed?.(new Error(""));
  await platform.page.request("update:install");
  expect(updater.installAndQuit).toHaveBeenCalledOnce();
  expect(events()).toEqual([
    { type: "available", currentVersion: "1.5.3", latestVersion: "2.0.0", isMajor: true, releaseNotes: "…" },
    { type: "download-progress", percent: 42 },
    { type: "downloaded", latestVersion: "2.0.0" },
    { type: "error", message: "Update error" },
  ]);
});
