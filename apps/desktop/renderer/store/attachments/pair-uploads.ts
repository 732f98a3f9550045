import { baseName } from "../project/project-paths";
import type { UploadErrorKind } from "./pending-attachments";

const REJECT_SUFFIX_TOO_LARGE = "(超过 50MB 上限)";
const REJECT_SUFFIX_BATCH = "(超过单批 100 个上限)";

/** Names of refused files, by what was wrong with them. */
export interface ImportRejections {
  format: string[];
  tooLarge: string[];
  batchLimit: string[];
}

/** Reads the texts in which the main process names what it refused. */
export function classifyImportRejections(rejected: readonly string[]): ImportRejections {
  const tiers: ImportRejections = { format: [], tooLarge: [], batchLimit: [] };
  for (const text of rejected) {
    const nameBefore = (suffix: string) => text.slice(0, -suffix.length).trim();
    if (text.endsWith(REJECT_SUFFIX_TOO_LARGE)) tiers.tooLarge.push(nameBefore(REJECT_SUFFIX_TOO_LARGE));
    else if (text.endsWith(REJECT_SUFFIX_BATCH)) tiers.batchLimit.push(nameBefore(REJECT_SUFFIX_BATCH));
    else if (text) tiers.format.push(text);
  }
  return tiers;
}

export interface Upload {
  id: string;
  /** The file's name. */
  label: string;
}

export interface PairedUploads<Item> {
  /** Which of the imported files is whose. One that nobody is left for has no upload. */
  pairs: { path: string; upload?: Item }[];
  failed: { upload: Item; errorKind?: UploadErrorKind }[];
}

/** The main process answers with paths, of which some have new names, and with the names of what it refused. */
export function pairUploads<Item extends Upload>(
  uploads: readonly Item[],
  imported: readonly string[],
  { format, tooLarge, batchLimit }: ImportRejections,
): PairedUploads<Item> {
  const left = [...uploads];
  const take = (isIt: (upload: Item) => boolean): Item | undefined => {
    const at = left.findIndex(isIt);
    return at < 0 ? undefined : left.splice(at, 1)[0];
  };
  const refused = (names: readonly string[], errorKind: UploadErrorKind) =>
    names.flatMap((name) => {
      const upload = take(({ label }) => label === name);
      return upload ? [{ upload, errorKind }] : [];
    });
  const failed: PairedUploads<Item>["failed"] = [
    ...refused(format, "rejected-format"),
    ...refused(tooLarge, "rejected-size"),
    ...refused(batchLimit, "rejected-batch"),
  ];

  const pairs: PairedUploads<Item>["pairs"] = [];
  let unpaired = [...imported];
  const pairBy = (find: (name: string) => Item | undefined) => {
    unpaired = unpaired.filter((path) => {
      const upload = find(baseName(path));
      if (upload) pairs.push({ path, upload });
      return !upload;
    });
  };
  pairBy((name) => take(({ label }) => label === name));
  pairBy((name) => take(({ label }) => label === withoutNumber(name)));
  pairBy(() => left.shift());
  pairs.push(...unpaired.map((path) => ({ path })));
  return { pairs, failed: [...failed, ...left.map((upload) => ({ upload }))] };
}

/** A copy whose name was taken has a number before its extension: "a-1.md". */
const withoutNumber = (name: string): string => name.replace(/-\d+(\.[^.]*)?$/, "$1");
