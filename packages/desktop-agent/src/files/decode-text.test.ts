/*
 * Pins how bytes of unknown encoding become text: the function gets nothing but the bytes, so a
 * byte order mark or the content itself must decide. The cases run from marked files through
 * unmarked UTF-16 and older Asian and Western encodings to damaged UTF-8. That last group must
 * still be read as UTF-8, with U+FFFD where a letter is broken.
 */
import { expect, test } from "vitest";
import { decodeFileToUtf8, sniffBomlessUtf16 } from "./decode-text";

const bytes = (...values: number[]) => Uint8Array.from(values);
/**
 * Node adds no byte order mark here; cases that need one put it in front themselves.
 */
const utf16 = (text: string) => new Uint8Array(Buffer.from(text, "utf16le"));
const swapped = (text: string) => new Uint8Array(Buffer.from(text, "utf16le").swap16());
// "第一章 夜雨" as GBK
const gbkTitle = bytes(0xb5, 0xda, 0xd2, 0xbb, 0xd5, 0xc2, 0x20, 0xd2, 0xb9, 0xd3, 0xea);

// A mark settles the encoding even if a later byte is broken. The rare name ends in a character of
// four bytes, a form that GB18030 has and two-byte GBK lacks. A lone carriage return also becomes
// a line feed.
test.each([
  ["an empty file", bytes(), ""],
  ["a UTF-8 mark", bytes(0xef, 0xbb, 0xbf, 0x41), "A"],
  ["a UTF-8 mark before a broken byte", bytes(0xef, 0xbb, 0xbf, 0x41, 0xff), "A\ufffd"],
  ["UTF-16 with its mark", bytes(0xff, 0xfe, ...utf16("夜雨")), "夜雨"],
  ["big-endian UTF-16 with its mark", bytes(0xfe, 0xff, ...swapped("夜雨")), "夜雨"],
  ["Latin UTF-16 without a mark", utf16("ABCD"), "ABCD"],
  ["Latin big-endian UTF-16 without a mark", swapped("ABCD"), "ABCD"],
  ["GBK", gbkTitle, "第一章 夜雨"],
  ["GBK with a rare name", bytes(...gbkTitle, 0xcd, 0xf5, 0x82, 0x30, 0xb7, 0x31), "第一章 夜雨王㛃"],
  ["mixed line ends", new TextEncoder().encode("一\r\n二\r三\n四"), "一\n二\n三\n四"],
])("reads %s", (_name, file, text) => {
  expect(decodeFileToUtf8(file)).toBe(text);
});

// Written by the encoders of older Windows programs.
const PROSE = "第一章 夜雨\n她推開門，雨聲忽然近了，燈還亮著。";
const big5 = Buffer.from(
  "b2c4a440b3b920a95dab420aa66fb1c0b67daaf9a141ab42c16ea9bfb54daaf1a446a141bf4fc1d9ab47b5dba143",
  "hex",
);

// Unlike Latin letters, few Chinese characters have a zero byte in UTF-16, so zero bytes alone
// cannot give these two away.
test.each([
  ["Big5", big5],
  ["Chinese UTF-16 without a mark", utf16(PROSE)],
  ["Chinese big-endian UTF-16 without a mark", swapped(PROSE)],
])("reads %s", (_name, file) => {
  expect(decodeFileToUtf8(file)).toBe(PROSE);
});

test.each([
  [
    "Shift_JIS",
    "彼女は扉を開けた。雨の音が急に近くなり、灯りはまだついていた。",
    "94de8f9782cd94e082f08a4a82af82bd8142894a82cc89b982aa8b7d82c98bdf82ad82c882e88141939482e882cd82dc82be82c282a282c482a282bd8142",
  ],
  [
    "Korean",
    "그녀는 문을 열었다. 등불은 아직 켜져 있었고, 비에 젖은 편지는 그의 손에 있었다.",
    "b1d7b3e0b4c220b9aec0bb20bfadbefab4d92e20b5eebad2c0ba20bec6c1f720c4d1c1ae20c0d6befab0ed2c20baf1bfa120c1a5c0ba20c6edc1f6b4c220b1d7c0c720bcd5bfa120c0d6befab4d92e",
  ],
  [
    "Western letters and quotation marks",
    "“Café,” she said — ‘no’… “Café,” she said — ‘no’… “Café,” she said — ‘no’…",
    "93436166e92c94207368652073616964209720916e6f92852093436166e92c94207368652073616964209720916e6f92852093436166e92c94207368652073616964209720916e6f9285",
  ],
])("reads %s", (_name, prose, hex) => {
  expect(decodeFileToUtf8(Buffer.from(hex, "hex"))).toBe(prose);
});

test("a Western text is no Chinese one, though pairs of its letters would make some", () => {
  const letter = "She began to beg; the caf\xe9 was closed, and the egg cold. ".repeat(20);
  expect(decodeFileToUtf8(Buffer.from(letter, "latin1"))).toContain("was closed");
});

// Short texts with only a few bytes above 0x7f. Many of these form valid GBK pairs with the next
// letter, such as 0x92 with "s", so being decodable as Chinese proves nothing.
test.each([
  "It\x92s late. He didn\x92t come.",
  "Er schlo\xdf die T\xfcr. Drau\xdfen fiel Schnee.",
  "\x93Go,\x94 she said\x97too late.",
])("a few signs are enough: %s", (letter) => {
  const signs: Readonly<Record<string, string>> = { "\x92": "’", "\x93": "“", "\x94": "”", "\x97": "—" };
  // "latin1" writes each of these characters as the byte of the same number, which Windows-1252
  // reads as a quotation mark or dash. ß and ü are the same in both and stay.
  const text = letter.replace(/[\x92-\x97]/g, (sign) => signs[sign] ?? "");
  expect(decodeFileToUtf8(Buffer.from(letter, "latin1"))).toBe(text);
});

test("one damaged byte does not garble a chapter", () => {
  const prose = [
    "她推开门，雨声忽然近了，灶台边的灯却还亮着。",
    "“你怎么才回来？”林晚把碗放下，语气里听不出喜怒。",
    "他没有答话，只把那封湿透的信压在砚台底下，转身去关窗。",
    "镇上的人都说，三年前的那场火是从祠堂后院烧起来的。",
  ].join("\n");
  const chapter = new TextEncoder().encode(prose);
  // 0xff never occurs in UTF-8. The first line takes 66 bytes and a line feed, so byte 100 falls
  // in the second, and the lines after it must come out unchanged.
  chapter[100] = 0xff;
  const text = decodeFileToUtf8(chapter);
  expect(text.split("\n").slice(2)).toEqual(prose.split("\n").slice(2));
});

test.each([
  "Elle a été la première à voir la forêt brûler. ",
  "彼女は扉を開けた。雨の音が急に近くなった。",
  "Она открыла дверь, и шум дождя стал ближе. ",
])("nor does a file that was cut off in the middle of a letter: %s", (prose) => {
  // é takes two bytes in UTF-8. Cutting the last one leaves a lead byte alone, which must give
  // exactly one U+FFFD and not turn the file into another encoding.
  const file = Buffer.from(`${prose.repeat(9)}é`);
  expect(decodeFileToUtf8(file.subarray(0, -1))).toBe(`${prose.repeat(9)}\ufffd`);
});

test("files of a few bytes are not guessed to be UTF-16", () => {
  // A zero in second place looks like little-endian Latin text, but three bytes are too little
  // evidence.
  expect(sniffBomlessUtf16(bytes(0x41, 0, 0x42))).toBeUndefined();
});
