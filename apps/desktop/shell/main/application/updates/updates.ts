/*
 * Checks for newer versions, downloads and installs them, and reports to the pages. Requests look
 * for a usable updater through selfUpdater; if there is one it does the work and its events are
 * pushed to the pages, otherwise a check asks the code host and the other requests open the
 * release page. The flag wired is the only state that changes between calls, and selfUpdater alone
 * sets it.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Platform, Release, Updater } from "@tessary/desktop-host";
import type { UpdateCheckResult } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import { compareSemver, isMajorBump } from "./compare-versions";
import { checkViaGitHubApi, releasePage } from "./published-release";

export interface UpdatesOptions {
  platform: Platform;
  channels: DesktopChannels;
  log: Logger;
  /** Owner and name of the repository that publishes the releases. Without one nothing is ever checked. */
  repository: string;
  fetchReply: typeof fetch;
}

export type Updates = ReturnType<typeof createUpdates>;

/**
 * Two roads to a newer version: an installed build replaces itself; any other learns of the release and sends the
 * author to its page.
 */
export function createUpdates({ platform, channels, log, repository, fetchReply }: UpdatesOptions) {
  const { packaged, version: currentVersion, resourcesDir } = platform.app.facts;
  const neverChecks = !packaged || !repository;
  const page = releasePage(repository);
  let wired = false;

  // Attaches the listeners at first use, before the caller starts the work that fires them. The
  // flag then keeps later calls from attaching them again, which would send each event to the
  // pages twice.
  const selfUpdater = (): Updater | undefined => {
    const { updater } = platform;
    if (!updater || !packaged || !existsSync(join(resourcesDir, "app-update.yml"))) return undefined;
    if (!wired) tellPages(updater);
    wired = true;
    return updater;
  };

  // Without notes the key is left out altogether, while an empty text is still passed on.
  const describe = ({ version, notes }: Release) => ({
    currentVersion,
    latestVersion: version,
    isMajor: isMajorBump(currentVersion, version),
    ...(notes !== undefined && { releaseNotes: notes }),
  });

  const tellPages = (updater: Updater) => {
    const send = (event: Parameters<typeof channels.push<"update:event">>[1]) => channels.push("update:event", event);
    updater.on("checking", () => send({ type: "checking" }));
    updater.on("available", (release) => send({ type: "available", ...describe(release) }));
    updater.on("none", () => send({ type: "not-available", currentVersion }));
    updater.on("progress", (percent) => send({ type: "download-progress", percent: Math.round(percent) }));
    updater.on("downloaded", ({ version }) => send({ type: "downloaded", latestVersion: version }));
    updater.on("failed", (err) => {
      log.warn({ err }, "auto-updater error");
      send({ type: "error", message: err.message || "Update error" });
    });
  };

  const askUpdater = async (updater: Updater): Promise<UpdateCheckResult> => {
    const release = await updater.check();
    if (!release) return { status: "up-to-date", currentVersion, latestVersion: currentVersion };
    // What the updater offers must also be higher by its numbers: 1.5.3-rc.1 offered to 1.5.3
    // compares as 0 and counts as up to date.
    if (compareSemver(release.version, currentVersion) <= 0) {
      return { status: "up-to-date", currentVersion, latestVersion: release.version };
    }
    return { status: "available", ...describe(release), downloadUrl: page };
  };

  const checkForUpdate = async (): Promise<UpdateCheckResult> => {
    // Comes before selfUpdater, so such a build neither attaches listeners nor sends a request
    // when it checks.
    if (neverChecks) return { status: "dev", currentVersion };
    const updater = selfUpdater();
    try {
      // The await has to stay inside the try: a bare returned promise would reject past the catch,
      // and the caller would get an error instead of a result.
      return await (updater ? askUpdater(updater) : checkViaGitHubApi(repository, currentVersion, fetchReply));
    } catch (error) {
      log.warn({ err: error }, updater ? "update check threw" : "portable update check (GitHub API) threw");
      // Anything thrown that is not an Error, or has an empty message, becomes "Network error".
      return { status: "error", message: (error instanceof Error && error.message) || "Network error" };
    }
  };

  const openPage = () => {
    if (page) platform.system.openLink(page);
  };

  return {
    checkForUpdate,

    /** Never fails. The updater's own events tell the pages; the other road tells them here, and only good news. */
    async checkForUpdateOnStartup(): Promise<void> {
      const result = await checkForUpdate();
      // Only checkViaGitHubApi sets manual, so a release found by the updater stops here and is
      // not announced a second time.
      if (result.status !== "available" || !result.manual) return;
      // The event carries the same fields as the result, with status renamed to type.
      const { status, ...release } = result;
      channels.push("update:event", { type: status, ...release });
    },

    async download(): Promise<void> {
      const updater = selfUpdater();
      if (updater) await updater.download();
      else openPage();
    },

    install(): void {
      const updater = selfUpdater();
      if (updater) updater.installAndQuit();
      else openPage();
    },
  };
}
