export type PictureFormat = "png" | "jpeg" | "gif" | "webp";

const SIGNATURES: readonly [format: PictureFormat, leastBytes: number, start: string, atEight?: string][] = [
  ["png", 8, "\x89PNG"],
  ["jpeg", 3, "\xFF\xD8\xFF"],
  ["gif", 6, "GIF"],
  ["webp", 12, "RIFF", "WEBP"],
];

/** By the first bytes. Nothing for a picture that models do not take. */
export function sniffImageFormat(bytes: Uint8Array): PictureFormat | undefined {
  const head = Buffer.from(bytes.subarray(0, 12)).toString("latin1");
  return SIGNATURES.find(
    ([, leastBytes, start, atEight = ""]) =>
      head.length >= leastBytes && head.startsWith(start) && head.startsWith(atEight, 8),
  )?.[0];
}
