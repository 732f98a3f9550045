import { mimeTypeFromExt } from "@tessary/shared-contracts";

/** In lower case, without the dot; empty for a name without one, such as "LICENSE" or ".gitignore". */
export function getFileExtension(name: string): string {
  return /[^\\/]\.([^.\\/]+)$/.exec(name)?.[1]?.toLowerCase() ?? "";
}

export const isImageFileName = (name: string): boolean => mimeTypeFromExt(`.${getFileExtension(name)}`) !== undefined;

export const isDocxFileName = (name: string): boolean => getFileExtension(name) === "docx";

/** Films, sound, archives, books, fonts and programs. They may be larger than a page can hold, and none reads as text. */
const NEVER_TEXT = new Set(
  [
    "mp4 m4v mov mkv webm avi wmv flv mpg mpeg 3gp",
    "mp3 m4a wav flac ogg opus aac wma aiff mid midi",
    "zip rar 7z gz tgz tar bz2 xz zst iso dmg",
    "epub mobi azw azw3 pdf doc xls xlsx ppt pptx odt",
    "ttf otf ttc woff woff2",
    "exe dll msi so dylib bin app apk jar wasm class o",
    "sqlite sqlite3 db psd tiff tif heic avif",
  ].flatMap((group) => group.split(" ")),
);

/** Such a file is shown as one that cannot be edited, and is never read as text. */
export const isNeverText = (name: string): boolean => NEVER_TEXT.has(getFileExtension(name));
