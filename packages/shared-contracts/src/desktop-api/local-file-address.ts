/** Pages show pictures of the author's disk through addresses of this scheme. */
export const LOCAL_FILE_SCHEME = "brimel-file";

/** The address under which a page can show the file at this absolute path, whatever characters its name holds. */
export function localFileAddress(path: string): string {
  const isWindowsPath = /^(?:[A-Za-z]:|\\\\)/.test(path);
  const slashed = isWindowsPath ? path.replaceAll("\\", "/") : path;
  const escaped = slashed.replace(/[%#?"\\\s]/g, encodeURIComponent);
  return `${LOCAL_FILE_SCHEME}://${escaped.startsWith("/") ? "" : "/"}${escaped}`;
}
