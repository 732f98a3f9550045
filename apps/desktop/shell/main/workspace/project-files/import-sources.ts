import { isAbsolute, resolve } from "node:path";
import { realResolve } from "../../ground/path-safety/containment";

/** Keys and passwords of the author, from the home folder on. */
const SECRET_FOLDERS = [".ssh", ".gnupg", ".aws", ".brimel/model"];
const SYSTEM_PLACES =
  process.platform === "win32" ? ["c:/windows", "c:/program files"] : ["/etc", "/usr", "/bin", "/sbin", "/root"];

export type ImportSources = ReturnType<typeof createImportSources>;

/** Which files of the computer may be copied into a project, from where versions and models get to see them. */
export function createImportSources(home: string) {
  const secretFolders = [home, realResolve(home)].flatMap((folder) =>
    SECRET_FOLDERS.map((secret) => `${comparable(folder)}/${secret}`),
  );

  const isSensitiveImportSource = (resolved: string): boolean => {
    const path = comparable(resolved);
    return (
      secretFolders.some((folder) => path === folder || path.startsWith(`${folder}/`)) ||
      SYSTEM_PLACES.some((place) => path.startsWith(place))
    );
  };

  return {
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
