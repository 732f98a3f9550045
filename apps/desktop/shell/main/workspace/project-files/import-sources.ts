import { isAbsolute, resolve } from "node:path";
import { realResolve } from "../../ground/path-safety/containment";

/** Keys and passwords of the author, from the home folder on. */
const SECRET_FOLDERS = [".ssh", ".gnupg", ".aws", ".brimel/model"];
const SYSTEM_PLACES = process.platform === "win32" ? [] : ["/etc", "/usr", "/bin", "/sbin", "/root"];
/** The folder of 32-bit programs begins like that of the others. */
const WINDOWS_PLACES = process.platform === "win32" ? ["c:/windows", "c:/program files"] : [];

export type ImportSources = ReturnType<typeof createImportSources>;

/** Which files of the computer may be copied into a project, from where versions and models get to see them. */
export function createImportSources(home: string) {
  const secretFolders = [home, realResolve(home)].flatMap((folder) =>
    SECRET_FOLDERS.map((secret) => `${comparable(folder)}/${secret}`),
  );
  // Some of them are links. And who works as the system's administrator has a home there like anybody else.
  const homes = [home, realResolve(home)].map(comparable);
  const systemFolders = SYSTEM_PLACES.filter((place) => !homes.includes(place)).flatMap((place) => [
    place,
    comparable(realResolve(place)),
  ]);

  /** To be asked for a path whose links are followed. */
  const isSensitiveImportSource = (resolved: string): boolean => {
    const path = comparable(resolved);
    return (
      [...secretFolders, ...systemFolders].some((folder) => path === folder || path.startsWith(`${folder}/`)) ||
      WINDOWS_PLACES.some((place) => path.startsWith(place))
    );
  };

  return {
    isSensitiveImportSource,

    isImportableSourcePath(source: unknown): source is string {
      if (typeof source !== "string" || source.trim() === "" || source.includes("\0") || !isAbsolute(source)) {
        return false;
      }
      // The place that is named counts, and the one that a link leads to.
      return ![resolve(source), realResolve(source)].some(isSensitiveImportSource);
    },
  };
}

function comparable(path: string): string {
  return path.replaceAll("\\", "/").toLowerCase();
}
