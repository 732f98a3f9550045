import { type AssetRecord, type FolderEntry, groupByKey, mimeTypeFromExt } from "@tessary/shared-contracts";
import { getFileExtension } from "../project-files/file-kinds";
import { normalizePath } from "../store/project/project-paths";

/** Inside the project. */
export const ASSETS_DIR = "assets/images";

const ACCEPTED_EXTENSIONS = new Set(["png", "jpg", "jpeg", "webp", "gif", "svg"]);

/** The type of a picture that the library takes; undefined for every other file. */
export function assetMimeType(name: string): string | undefined {
  const extension = getFileExtension(name);
  return ACCEPTED_EXTENSIONS.has(extension) ? mimeTypeFromExt(`.${extension}`) : undefined;
}

/** A picture of the library and what the author noted about it. */
export interface Asset extends AssetRecord {
  absolutePath: string;
}

export interface AssetsFolder {
  projectPath: string;
  listing: readonly FolderEntry[];
  records: readonly AssetRecord[];
}

/** Every picture of the folder with its record. `newRecord` makes one for a picture that has none. */
export function mergeAssets(
  folder: AssetsFolder,
  newRecord: (relativePath: string, name: string) => AssetRecord,
): Asset[] {
  const recordOf = new Map(folder.records.map((record) => [record.relativePath, record]));
  return picturesIn(folder.listing).map(({ name, path }) => {
    const relativePath = `${ASSETS_DIR}/${path.replace(/^\//, "") || name}`;
    const record = recordOf.get(relativePath) ?? newRecord(relativePath, name.replace(/\.[^.]*$/, ""));
    return { ...record, absolutePath: normalizePath(`${folder.projectPath}/${relativePath}`) };
  });
}

const picturesIn = (entries: readonly FolderEntry[]): FolderEntry[] =>
  entries.flatMap((entry) => {
    if (entry.isDir) return picturesIn(entry.children ?? []);
    return assetMimeType(entry.name) ? [entry] : [];
  });

/** What the author can file a picture under: the usual groups, and those already in use. */
export const groupOptions = (usualGroups: readonly string[], assets: readonly Asset[]): string[] =>
  [...new Set([...usualGroups, ...assets.map((asset) => asset.assetGroup)])].filter(Boolean).sort();

export interface AssetView {
  search: string;
  /** Only this group. */
  group: string | undefined;
  sort: "name" | "time";
  locale: string;
}

export interface AssetSection {
  /** Empty for pictures that lie in no group. */
  group: string;
  assets: Asset[];
}

/** The pictures to show, by group; those without one come last. */
export function assetSections(assets: readonly Asset[], { search, group, sort, locale }: AssetView): AssetSection[] {
  const { compare } = new Intl.Collator(locale);
  const wanted = search.toLowerCase();
  const shown = assets
    .filter(({ assetName, assetGroup }) => `${assetName}\n${assetGroup}`.toLowerCase().includes(wanted))
    .filter(({ assetGroup }) => group === undefined || assetGroup === group)
    .sort((a, b) =>
      sort === "name"
        ? compare(a.assetName, b.assetName)
        : Number(a.updatedAt < b.updatedAt) - Number(a.updatedAt > b.updatedAt),
    );
  return [...groupByKey(shown, ({ assetGroup }) => assetGroup)]
    .map(([group, assets]) => ({ group, assets }))
    .sort((a, b) => Number(a.group === "") - Number(b.group === "") || compare(a.group, b.group));
}
