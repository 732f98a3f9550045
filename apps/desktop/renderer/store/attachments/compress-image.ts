/** What a model that sees takes. */
const CHAT_IMAGE_MIME: readonly string[] = ["image/png", "image/jpeg", "image/webp", "image/gif"];
const EXTENSION_MIME: Readonly<Record<string, string>> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  webp: "image/webp",
  gif: "image/gif",
};

/** For a file picker. */
export const CHAT_IMAGE_ACCEPT = ".png,.jpg,.jpeg,.webp,.gif";
export const CHAT_IMAGE_MAX_BYTES = 10 * 1024 * 1024;
const JPEG_QUALITIES = [0.85, 0.6];

export type CompressedImage =
  | ({ ok: true; width: number; height: number } & ImageData64)
  | { ok: false; reason: "not-image" | "decode-failed" | "too-large" };

/** A picture in the forms that its hash, its file and the page need. */
interface ImageData64 {
  bytes: Uint8Array<ArrayBuffer>;
  b64: string;
  mimeType: string;
  dataUrl: string;
}

export const isChatImageFile = ({ type, name }: Pick<File, "type" | "name">): boolean =>
  CHAT_IMAGE_MIME.includes(type) || extMime(name) !== "";

/** The type that a file's name gives away; empty when it names no picture. */
export function extMime(name: string): string {
  const extension = /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? "";
  return Object.hasOwn(EXTENSION_MIME, extension) ? (EXTENSION_MIME[extension] ?? "") : "";
}

/** The picture as it is, or as a JPEG of the same size where it is too heavy. Never rejects. */
export async function compressChatImage(file: File): Promise<CompressedImage> {
  if (!isChatImageFile(file)) return { ok: false, reason: "not-image" };
  let data: ImageData64;
  let picture: HTMLImageElement;
  try {
    data = await readImage(file, file.type || extMime(file.name) || "image/png");
    picture = await loadImageElement(data.dataUrl);
  } catch {
    return { ok: false, reason: "decode-failed" };
  }
  const width = picture.naturalWidth || picture.width;
  const height = picture.naturalHeight || picture.height;
  if (file.size <= CHAT_IMAGE_MAX_BYTES) return { ok: true, width, height, ...data };
  for (const quality of JPEG_QUALITIES) {
    const jpeg = await reencodeJpeg(picture, { width, height }, quality);
    if (jpeg && jpeg.size <= CHAT_IMAGE_MAX_BYTES) {
      return { ok: true, width, height, ...(await readImage(jpeg, jpeg.type)) };
    }
  }
  return { ok: false, reason: "too-large" };
}

async function readImage(file: Blob, mimeType: string): Promise<ImageData64> {
  const [buffer, read] = await Promise.all([file.arrayBuffer(), readFileAsDataUrl(file)]);
  const b64 = read.slice(read.indexOf(",") + 1);
  return { bytes: new Uint8Array(buffer), b64, mimeType, dataUrl: `data:${mimeType};base64,${b64}` };
}

export function readFileAsDataUrl(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error("file read failed", { cause: reader.error }));
    reader.onabort = () => reject(new Error("file read aborted"));
    reader.readAsDataURL(file);
  });
}

async function loadImageElement(dataUrl: string): Promise<HTMLImageElement> {
  const picture = new Image();
  await new Promise((resolve, reject) => {
    picture.onload = resolve;
    picture.onerror = () => reject(new Error("image decode failed"));
    picture.src = dataUrl;
  });
  // Later than `onload` for some pictures; one that fails here can still be drawn.
  await picture.decode().catch(() => undefined);
  return picture;
}

/** Nothing when the browser cannot draw at this size, or falls back to another format. */
async function reencodeJpeg(
  picture: HTMLImageElement,
  { width, height }: { width: number; height: number },
  quality: number,
): Promise<Blob | null> {
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  const context = canvas.getContext("2d");
  if (!context) return null;
  // A JPEG has no transparency, and what is transparent would come out black.
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, width, height);
  context.drawImage(picture, 0, 0, width, height);
  const jpeg = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/jpeg", quality));
  return jpeg?.type === "image/jpeg" ? jpeg : null;
}
