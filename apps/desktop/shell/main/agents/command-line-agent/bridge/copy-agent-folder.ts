import { constants, existsSync } from "node:fs";
import { copyFile, lstat, mkdir, readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { isInside } from "@tessary/desktop-agent";

interface Folder {
  path: string;
  /** Links followed. */
  real: string;
  /** This folder and those it was reached through. */
  way: readonly string[];
}

/** In the agent's own folder, beside its `log` folder. */
const LOG_FILE = /^cli.*\.log/i;

/**
 * Copies the author's `.gemini` as the agent needs it: links become what they lead to, logs stay behind. Programs at work
 * leave sockets, links to nowhere and links to the folders above; none of them is settings, and one must not spoil the copy.
 */
export async function copyAgentFolder(source: string, target: string, preparedHomes: string): Promise<void> {
  const real = await realpath(source);
  const realHomes = await realpath(preparedHomes);
  const agentFolder = join(real, "antigravity-cli");
  const logFolder = await realpath(join(agentFolder, "log")).catch(() => join(agentFolder, "log"));
  const isLog = (folder: string, name: string, realEntry: string) =>
    isInside(logFolder, realEntry) || (folder === agentFolder && LOG_FILE.test(name));

  async function copyFolder(folder: Folder, into: string): Promise<void> {
    await mkdir(into, { recursive: true });
    for (const name of await readdir(folder.path)) {
      const path = join(folder.path, name);
      try {
        await copyEntry(folder, name, join(into, name));
      } catch (error) {
        // Gone since it was listed, or a link that leads nowhere.
        if (existsSync(path)) throw error;
      }
    }
  }

  async function copyEntry(folder: Folder, name: string, into: string): Promise<void> {
    const path = join(folder.path, name);
    const isLink = (await lstat(path)).isSymbolicLink();
    const realEntry = isLink ? await realpath(path) : join(folder.real, name);
    if (isLog(folder.real, name, realEntry)) return;
    const entry = await stat(path);
    if (entry.isFile()) {
      await copyFile(path, into, constants.COPYFILE_FICLONE);
    } else if (entry.isDirectory()) {
      const leadsBack = folder.way.some((passed) => isInside(realEntry, passed)) || isInside(realHomes, realEntry);
      if (isLink && leadsBack) return;
      await copyFolder({ path, real: realEntry, way: [...folder.way, realEntry] }, into);
    }
  }

  await copyFolder({ path: source, real, way: [real, realHomes] }, target);
}
