const FORMATS = ["png", "jpeg", "webp"] as const;
export type PictureFormat = (typeof FORMATS)[number];

/** Told by the first bytes, since providers and authors name pictures as they like; else by what is `given`. */
export function pictureFormat(bytes: Buffer, given = ""): PictureFormat | undefined {
  const opening = bytes.toString("latin1", 0, 12);
  if (opening.startsWith("\x89PNG")) return "png";
  if (opening.startsWith("\xFF\xD8\xFF")) return "jpeg";
  if (/^RIFF.{4}WEBP/s.test(opening)) return "webp";
  return FORMATS.find((format) => given.toLowerCase().includes(format));
}
