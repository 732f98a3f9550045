import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { ApiKeyEntry } from "@tessary/shared-contracts";
import { type FlatLines, readFlatFile, writeFlatFile } from "../../ground/flat-file";
import type { Logger } from "../../ground/logging/process-logger";
import { keyFileLines } from "./key-file-lines";
import type { KeyProtection } from "./key-protection";
import { getKeysDir } from "./model-folder";
import { keyIdIn, readKeyEntry, storedApiKeyIn } from "./read-key-entry";

/** File systems take names of 255 bytes. The file has a longer one while it is written. */
const MAX_KEY_ID_BYTES = 150;

export interface KeyFilesNeeds {
  home: string;
  protection: KeyProtection;
  log: Logger;
}

/** The author's keys, one file each, so that a damaged file costs one key and not all. */
export function createKeyFiles({ home, protection, log }: KeyFilesNeeds) {
  const keysDir = getKeysDir(home);
  /** Ids of the keys that the pages hold; unknown until the pages have asked for them. */
  let shownKeyIds: ReadonlySet<string> | undefined;
  const noteShownKeys = (keys: readonly ApiKeyEntry[]): void => {
    shownKeyIds = new Set(keys.map(({ id }) => id));
  };
  const wasShown = (keyId: string): boolean => shownKeyIds?.has(keyId) ?? true;

  /** In the order in which the keys were made, since that is how their ids are counted. */
  const keyFileNames = () =>
    readdirSync(keysDir)
      .filter((name) => name.endsWith(".yaml"))
      .sort();

  /**
   * By the id of the key. Sync programs leave copies of a file beside it, with the same id in them: the file that is
   * named after the id counts. The next save removes the copies like every file that is named after no key.
   */
  const readableFiles = () => {
    const files = new Map<string, { file: string; lines: FlatLines }>();
    for (const file of keyFileNames()) {
      const lines = linesOf(join(keysDir, file));
      const id = lines && keyIdIn(lines);
      if (id && (!files.has(id) || file === fileNameOf(id))) files.set(id, { file, lines });
    }
    return files;
  };

  const writeKey = (folder: string, key: ApiKeyEntry, storedApiKey: string) => {
    const form = needsApiKey(key) ? protection.storedFormOf(key.id, key.apiKey ?? "", storedApiKey) : "";
    writeFlatFile(join(folder, fileNameOf(key.id)), keyFileLines(key, form));
  };

  return {
    exist: () => existsSync(keysDir),

    /** The pages hold these keys from now on. Only those can be missing from what they save because the author said so. */
    noteShownKeys,

    readKeys(): ApiKeyEntry[] {
      return [...readableFiles().values()].flatMap(({ file, lines }) => {
        const warn = (place: Record<string, unknown>, message: string) => log.warn({ ...place, file }, message);
        return readKeyEntry(lines, protection.apiKeyOf, warn) ?? [];
      });
    },

    /**
     * Writes these keys and deletes the files of those left out. An empty `apiKey` keeps the stored credential. A file
     * that a virus scanner or a sync tool holds, or held when the pages asked for the keys, stays where it is.
     */
    writeKeys(keys: readonly ApiKeyEntry[]): void {
      for (const { id } of keys) if (!isFileName(id)) throw new Error(`Key id '${id}' cannot be used as a file name`);
      if (new Set(keys.map(({ id }) => id)).size < keys.length) throw new Error("Two keys have the same id");
      mkdirSync(keysDir, { recursive: true });
      const storedFiles = readableFiles();
      const leftOut: string[] = [];
      for (const file of keyFileNames()) {
        const lines = linesOf(join(keysDir, file));
        const id = lines && keyIdIn(lines);
        const successor = keys.find((key) => fileNameOf(key.id) === file);
        if (successor) {
          if (!id && needsApiKey(successor) && !successor.apiKey)
            throw new Error(`密钥“${successor.name}”的文件暂时读不出来，这次没有保存任何改动，请稍后再试。`);
          // The page gave a new key the id of one that could not be read when the page asked.
          if (id && !wasShown(id))
            throw new Error(
              `密钥“${successor.name}”与另一把密钥的编号相同，这次没有保存任何改动，请重新打开设置后再试。`,
            );
        } else if (id && wasShown(id)) leftOut.push(file);
        else log.warn({ file }, "key file was missing on the page — left as it is");
      }
      for (const file of leftOut) rmSync(join(keysDir, file), { force: true });
      for (const key of keys) {
        const stored = storedFiles.get(key.id);
        writeKey(keysDir, key, stored ? storedApiKeyIn(stored.lines) : "");
      }
      noteShownKeys(keys);
      protection.holdOnlyFor(new Set(keys.filter(needsApiKey).map(({ id }) => id)));
    },

    /** The first keys, brought over from elsewhere with their stored credentials: all of them or, on a failure, none. */
    createWith(keys: readonly ApiKeyEntry[]): void {
      const arriving = `${keysDir}.new`;
      rmSync(arriving, { recursive: true, force: true });
      for (const key of keys) writeKey(arriving, { ...key, apiKey: "" }, key.apiKey ?? "");
      renameSync(arriving, keysDir);
    },
  };
}

const fileNameOf = (keyId: string) => `${keyId}.yaml`;

export const isFileName = (keyId: string): boolean =>
  !/[/\\\0]|^\.*$|^\s|\s$/.test(keyId) && Buffer.byteLength(keyId) <= MAX_KEY_ID_BYTES;

const needsApiKey = ({ protocol }: ApiKeyEntry) => protocol !== "antigravity-cli";

function linesOf(path: string): FlatLines | undefined {
  try {
    return readFlatFile(path);
  } catch {
    return undefined;
  }
}
