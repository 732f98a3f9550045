/*
 * Handles page requests to reveal a file, open a file or follow a link through the system. Both
 * path channels share one test, and links have their own. A request that fails its test is dropped
 * without an answer to the page.
 */
import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import type { SystemOpener } from "@tessary/desktop-host";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";

export interface ShellChannelsNeeds {
  system: SystemOpener;
  allowedPaths: AllowedPaths;
}

/** What a page may open outside the application. Everything else it asks for is ignored. */
export function registerShellIpc(channels: DesktopChannels, { system, allowedPaths }: ShellChannelsNeeds): void {
  const mayOpen = (path: unknown): path is string => {
    if (typeof path !== "string" || !isAbsolute(path)) return false;
    try {
      // This check reports a forbidden path by throwing, which is turned into a plain no.
      allowedPaths.assertSafePath(path);
    } catch {
      return false;
    }
    return existsSync(path);
  };

  channels.listen("shell:show-item-in-folder", (_from, path) => {
    if (mayOpen(path)) system.revealPath(path);
  });
  channels.listen("shell:open-path", async (_from, path) => {
    if (mayOpen(path)) await system.openPath(path);
  });
  channels.listen("shell:open-external", (_from, url) => {
    if (typeof url !== "string" || !URL.canParse(url)) return;
    const address = new URL(url);
    // The parsed and normalised form is passed on, not the page's raw text.
    if (address.protocol === "https:") system.openLink(address.href);
  });
}
