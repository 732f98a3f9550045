import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "@tessary/shared-contracts";
import { getUserBrimelDir } from "../files/user-folder";
import { logger } from "../runs/logger";

const AUTHOR_PROFILE_MAX_CHARS = 8000;
const AUTHOR_PROFILE_TRUNCATION_NOTE = "（档案较长，此处仅保留最近的观察记录，更早的已略去）";

/** What agents have noted about the author, the newest observation last. It belongs to the author, not to a project. */
export function getAuthorProfilePath(): string {
  return join(getUserBrimelDir(), "author_profile.md");
}

/** Null when there is a file that cannot be read. */
export async function loadAuthorProfileForLeader(): Promise<{ content: string } | null> {
  try {
    return { content: keepNewest(await readFile(getAuthorProfilePath(), "utf8")) };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return { content: "" };
    logger.warn(
      { err: errorMessage(error) },
      "appendSessionStateNote: author profile unreadable → skip author profile",
    );
    return null;
  }
}

function keepNewest(profile: string): string {
  if (profile.length <= AUTHOR_PROFILE_MAX_CHARS) return profile;
  // The cut may leave the second half of an emoji or a rare Han character.
  const tail = profile.slice(-AUTHOR_PROFILE_MAX_CHARS).replace(/^[\uDC00-\uDFFF]/, "");
  return `${AUTHOR_PROFILE_TRUNCATION_NOTE}\n${tail}`;
}
