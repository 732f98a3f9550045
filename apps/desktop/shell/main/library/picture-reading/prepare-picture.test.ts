/*
 * Checks how pictures are made fit for a vision model: which go out unchanged, which are scaled,
 * which are refused, and how the format is told from the first bytes. The pictures are drawn from
 * SVG through the same platform functions that the preparation uses, so sizes and bytes are real.
 */
import { tmpdir } from "node:os";
import { createMemoryPlatform } from "@tessary/desktop-host";
import { expect, it } from "vitest";
import { sniffImageFormat } from "./picture-format";
import { createVisionImagePreparation } from "./prepare-picture";

const { pictures } = createMemoryPlatform({ facts: { userDataDir: tmpdir(), documentsDir: tmpdir() } });
const prepare = createVisionImagePreparation(pictures);
const MEGABYTE = 1024 * 1024;

async function draw(width: number, height: number, content = ""): Promise<Buffer> {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${content}</svg>`;
  // If drawing fails the buffer is empty, which the preparation reports as missing data.
  return Buffer.from((await pictures.toPng(Buffer.from(svg))) ?? []);
}
const NOISE =
  '<filter id="n"><feTurbulence baseFrequency="0.9"/></filter><rect width="100%" height="100%" filter="url(#n)"/>';
/**
 * Adds 6 MB of zeros behind the picture, which takes it over the limit of 5 MB and leaves its
 * width and height as they were.
 */
const padded = (picture: Buffer) => Buffer.concat([picture, Buffer.alloc(6 * MEGABYTE)]);
/**
 * Only the PNG signature: the format is recognised, but there is no picture to measure or scale.
 */
const cutOff = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");

it("sends a picture as it is while it is small, whatever it says of itself", async () => {
  const picture = await draw(1568, 900);
  const b64 = picture.toString("base64");
  const sent = { ok: true, buffer: picture, mimeType: "image/png" };
  expect(await prepare(b64, " IMAGE/PNG ")).toEqual(sent);
  const note = (declared: string) => `声明的 mimeType(${declared} 与字节实际格式(image/png)不符，已按实际格式发送`;
  // The head of the data URL is cut off, and the type in it plays no part: the second argument is
  // what gets compared with the bytes.
  expect(await prepare(`data:image/jpg;base64,${b64}`, "image/jpg")).toEqual({ ...sent, note: note("image/jpg") });
  expect(await prepare(cutOff.toString("base64"), "")).toEqual({ ...sent, buffer: cutOff, note: note("(空)") });
});

// The longer edge becomes 1568 and the other follows: 3000 * 1568 / 4000 = 1176. The third picture
// is within the edge limit but too heavy, and is scaled up, from 1000 by 500 to 1568 by 784.
it.each([
  ["a wide one", () => draw(4000, 3000), { width: 1568, height: 1176 }],
  ["a high one", () => draw(900, 1800), { width: 784, height: 1568 }],
  ["a small one of too many bytes", async () => padded(await draw(1000, 500)), { width: 1568, height: 784 }],
])("gives %s the longest edge that models take", async (_, make, size) => {
  const prepared = await prepare((await make()).toString("base64"), "image/png");
  expect(prepared.ok && (await pictures.sizeOf(prepared.buffer))).toEqual(size);
});

// The last two are both over 5 MB but fail at different steps: one cannot be measured, while the
// noise can be scaled but compresses so badly that its PNG stays too large.
it.each([
  ["图片数据为空", async () => Buffer.alloc(0)],
  ["无法识别图片格式（仅支持 jpeg/png/gif/webp）", async () => Buffer.from("文字")],
  ["图片超过 5MB 且无法本地解码缩放", async () => padded(cutOff)],
  ["图片缩放失败且原图超过 5MB", () => draw(1800, 1800, NOISE)],
])("refuses a picture: %s", async (reason, make) => {
  expect(await prepare((await make()).toString("base64"), "")).toEqual({ ok: false, reason });
});

// The PNG pair lies on either side of the least length, 8 bytes against 7. The last case shows
// that "RIFF" alone is not enough for webp.
it.each([
  ["\x89PNG1234", "png"],
  ["\x89PNG123", undefined],
  ["\xFF\xD8\xFF", "jpeg"],
  ["GIF87a", "gif"],
  ["RIFF1234WEBP", "webp"],
  ["RIFF1234WAVE", undefined],
])("knows the format of %j", (bytes, format) => {
  expect(sniffImageFormat(Buffer.from(bytes, "latin1"))).toBe(format);
});
