import type { Pictures } from "@tessary/desktop-host";
import { sniffImageFormat } from "./picture-format";

const VISION_MAX_IMAGE_BYTES = 5 * 1024 * 1024;
/** In pixels. Models reduce what is larger, and count it all the same. */
const VISION_MAX_EDGE = 1568;

export type PreparedImage =
  | {
      ok: true;
      buffer: Uint8Array;
      mimeType: string;
      /** What was wrong with the declared type. */
      note?: string;
    }
  /** For the author. */
  | { ok: false; reason: string };

export type PrepareVisionImage = (imageB64: string, declaredMimeType: string) => Promise<PreparedImage>;

/** Checks a picture, and brings it down to what a vision model takes. The picture may come as a data URL. */
export function createVisionImagePreparation(pictures: Pick<Pictures, "sizeOf" | "toPng">): PrepareVisionImage {
  return async (imageB64, declaredMimeType) => {
    const bytes = Buffer.from(withoutHead(imageB64), "base64");
    if (bytes.length === 0) return { ok: false, reason: "图片数据为空" };
    const format = sniffImageFormat(bytes);
    if (!format) return { ok: false, reason: "无法识别图片格式（仅支持 jpeg/png/gif/webp）" };
    const mimeType = `image/${format}`;
    const declared = declaredMimeType.trim().toLowerCase();
    const note =
      declared === mimeType
        ? undefined
        : `声明的 mimeType(${declared || "(空)"} 与字节实际格式(${mimeType})不符，已按实际格式发送`;

    const unchanged: PreparedImage = { ok: true, buffer: bytes, mimeType, note };
    const isLight = bytes.length <= VISION_MAX_IMAGE_BYTES;
    const size = await pictures.sizeOf(bytes);
    if (!size) return isLight ? unchanged : { ok: false, reason: "图片超过 5MB 且无法本地解码缩放" };
    if (isLight && Math.max(size.width, size.height) <= VISION_MAX_EDGE) return unchanged;
    const png = await pictures.toPng(bytes, VISION_MAX_EDGE);
    if (png && png.length <= VISION_MAX_IMAGE_BYTES) return { ok: true, buffer: png, mimeType: "image/png", note };
    return isLight ? unchanged : { ok: false, reason: "图片缩放失败且原图超过 5MB" };
  };
}

function withoutHead(imageB64: string): string {
  const mark = "base64,";
  const head = imageB64.indexOf(mark);
  return head === -1 ? imageB64 : imageB64.slice(head + mark.length);
}
