import type { UpdateCheckResult } from "@tessary/shared-contracts";
import { compareSemver, isMajorBump, withoutTagPrefix } from "./compare-versions";

/** Owner and name of the repository that publishes the releases. While it is empty, nobody is asked for updates. */
export const UPDATE_REPO = "";

const REPLY_TIMEOUT_MS = 20_000;

/** The page from which the author downloads the latest release; empty while no repository (owner/name) is set. */
export function releasePage(repository: string): string {
  return repository && `https://github.com/${repository}/releases/latest`;
}

/** Asks the code host for its latest release, for builds that cannot replace themselves. */
export async function checkViaGitHubApi(
  repository: string,
  currentVersion: string,
  fetchReply: typeof fetch,
): Promise<UpdateCheckResult> {
  const reply = await fetchReply(`https://api.github.com/repos/${repository}/releases/latest`, {
    headers: { Accept: "application/vnd.github+json", "User-Agent": "Tessary" },
    signal: AbortSignal.timeout(REPLY_TIMEOUT_MS),
  });
  if (!reply.ok) return { status: "error", message: `GitHub API ${reply.status}` };

  const release = (await reply.json()) as { tag_name?: unknown; name?: unknown; body?: unknown };
  const latestVersion = withoutTagPrefix(String(release.tag_name || release.name || ""));
  if (!latestVersion) return { status: "up-to-date", currentVersion, latestVersion: currentVersion };
  if (compareSemver(latestVersion, currentVersion) <= 0) return { status: "up-to-date", currentVersion, latestVersion };
  return {
    status: "available",
    currentVersion,
    latestVersion,
    isMajor: isMajorBump(currentVersion, latestVersion),
    ...(typeof release.body === "string" && { releaseNotes: release.body }),
    downloadUrl: releasePage(repository),
    manual: true,
  };
}
