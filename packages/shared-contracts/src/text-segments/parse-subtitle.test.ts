/*
 * Pins what the parser returns for SubRip, WebVTT and SubStation files, and how cues are then
 * joined into paragraphs. Small files with deliberate flaws go in; cues in milliseconds and notes
 * on what was skipped or dropped are compared.
 */
import { expect, test } from "vitest";
import { parseSubtitle, type SubtitleFormat } from "./parse-subtitle";
import { joinSubtitleCues } from "./subtitle-cues";

test("SubRip files read alike whatever system wrote them", () => {
  // A fraction is padded on the right: ",5" is 500 ms and ",05" is 50. "<3" is no tag and stays,
  // and the last cue, blank throughout, vanishes without a note.
  const file =
    "1\n00:00:01,5 --> 00:00:02.250 X1:40\nHello\n {\\an8}<font color=red><i>world</i></font>&nbsp;<3\n\n坏块\n\n3\n01:00:00,05 --> 01:00:01,123\n你好\n世界\n\n4\n00:00:09,0 --> 00:00:10,0\n \n";
  const parsed = {
    cues: [
      { startMs: 1500, endMs: 2250, text: "Hello world <3" },
      { startMs: 3_600_050, endMs: 3_601_123, text: "你好世界" },
    ],
    notes: ["跳过 1 个无有效时间码的块"],
  };
  expect(parseSubtitle(file, "srt")).toEqual(parsed);
  expect(parseSubtitle(`\uFEFF${file.replaceAll("\n", "\r\n")}`, "srt")).toEqual(parsed);
  expect(parseSubtitle(file.replaceAll("\n", "\r"), "srt")).toEqual(parsed);
});

test("WebVTT loses its header, asides and tags", () => {
  // The cue directly below the header counts, the arrow in the NOTE does not, and "第二句" names a
  // cue and is not spoken. Entities are decoded once, so "&amp;lt;" ends as "&lt;".
  const file = [
    "WEBVTT - 第一集",
    "00:01.000 --> 00:04.000 align:start",
    "<v 林风>谁在<00:02.000>那里？</v> &lt;b&gt; &amp;lt;",
    "",
    "NOTE 00:05.000 --> 00:06.000",
    "不念出来",
    "",
    "第二句",
    "01:00:01.000 --> 01:00:02.000",
    "3 < 4, <b>so&nbsp;&lrm;what",
  ].join("\n");
  expect(parseSubtitle(file, "vtt")).toEqual({
    cues: [
      { startMs: 1000, endMs: 4000, text: "谁在那里？ <b> &lt;" },
      { startMs: 3_601_000, endMs: 3_602_000, text: "3 < 4, so what" },
    ],
    notes: [],
  });
  expect(parseSubtitle("WEBVTT\nKind: captions\n\n00:01.000 --> 00:04.000\n雪", "vtt").notes).toEqual([]);
});

test("captions that move up line by line are said once, and blocks need no empty lines between them", () => {
  const rolling = [
    ["00:01.000 --> 00:03.000", "雪停了"],
    ["00:03.000 --> 00:03.010", "雪停了"],
    ["00:03.010 --> 00:05.000", "雪停了", "走吧"],
    ["00:05.000 --> 00:07.000", "走吧"],
  ];
  const textsOf = (file: string, format: SubtitleFormat) => parseSubtitle(file, format).cues.map(({ text }) => text);
  // From the third cue only the new line "走吧" remains.
  expect(textsOf(`WEBVTT\n\n${rolling.map((lines) => lines.join("\n")).join("\n\n")}`, "vtt")).toEqual([
    "雪停了",
    "走吧",
    "走吧",
  ]);
  // "1998" is speech: only the digits right above a time line number a cue.
  const dense =
    "1\n00:00:01,0 --> 00:00:02,0\n谁\n2\n00:00:02,0 --> 00:00:03,0\n1998\n3\n00:00:03,0 --> 00:00:04,0\n我";
  expect(textsOf(dense, "srt")).toEqual(["谁", "1998", "我"]);
});

test("SubStation keeps the fullest track and no drawings", () => {
  // Default has more text than Sign and wins. Its cues come back in order of time, and a brace
  // that never closes stays as text. The two lines skipped are the one with "later" and the one
  // that breaks off after its start.
  const file = [
    "[Script Info]",
    "Dialogue: 0,0:00:00.00,0:00:01.00,Default,,0,0,0,,不在此段",
    "[EVENTS]",
    "Format: Layer, Start, End, Style, Text",
    "Comment: 0,0:00:01.00,0:00:02.00,Default,批注",
    "Dialogue: 1,0:00:03.00,0:00:04.00,Sign,客栈",
    "Dialogue: 0,0:00:03.5,0:00:04.05,Default,{\\i1}雪停了,\\N走吧{\\i0}",
    "Dialogue: 0,0:00:01.00,0:00:02.00,Default,{\\p1}m 0 0 l 9 9{\\p0}谁\\h在{那里",
    "Dialogue: 0,0:00:01.00,0:00:02.00,Default,{\\pos(1,2)\\p2}m 0 0",
    "Dialogue: 0,later,0:00:02.00,Default,坏行",
    "Dialogue: 0,0:00:01.00",
  ].join("\r\n");
  expect(parseSubtitle(file, "ass")).toEqual({
    cues: [
      { startMs: 1000, endMs: 2000, text: "谁 在{那里", track: 0 },
      { startMs: 3500, endMs: 4050, text: "雪停了,\n走吧", track: 0 },
    ],
    notes: ["多轨字幕：保留文本量最大的 Layer 0/Default（丢弃 Layer 1/Sign）", "跳过 2 行无法解析的 Dialogue 行"],
  });
});

test("a file without speech says so", () => {
  for (const format of ["srt", "vtt", "ass"] as const) {
    expect(parseSubtitle("", format)).toEqual({ cues: [], notes: ["未解析出任何字幕文本"] });
  }
  expect(parseSubtitle("甲\n\n乙\n\n丙", "srt").notes).toEqual(["跳过 3 个无有效时间码的块", "未解析出任何字幕文本"]);
  // Plain objects inherit a property named "constructor", so a bare lookup by format would find
  // something.
  expect(() => parseSubtitle("", "constructor" as SubtitleFormat)).toThrow("parseSubtitle: 未知字幕格式 constructor");
});

// If each unclosed opening led to another search through the rest, the time would grow with the
// square of the length.
test.each(["<a", "<00:", "{\\p", "00:", " "])("a damaged file full of %j does not hold up the import", (piece) => {
  const line = `雪${piece.repeat(200_000)}`;
  const text = line.trim();
  expect(parseSubtitle(`00:01.000 --> 00:02.000\n${line}`, "vtt").cues).toMatchObject([{ text }]);
  expect(parseSubtitle(`[Events]\nDialogue: 0,0:00:01.00,0:00:02.00,,,,,,,${line}`, "ass").cues).toMatchObject([
    { text },
  ]);
});

test("a pause in the speech begins a paragraph", () => {
  const cue = (startMs: number, endMs: number, text: string) => ({ startMs, endMs, text });
  // "Bye" starts 1500 ms after the latest end, 1000, and still joins; the next gap, from 3499 to
  // 5000, is 1501 and splits. Were the empty cue to move the end to 3500, that gap would be 1500
  // too.
  expect(
    joinSubtitleCues([
      cue(5000, 6000, "走吧"),
      cue(0, 1000, "Hello"),
      cue(500, 600, "世界"),
      cue(2500, 3499, "Bye"),
      cue(3500, 3500, ""),
    ]),
  ).toEqual([
    { startMs: 0, endMs: 3499, text: "Hello 世界Bye" },
    { startMs: 5000, endMs: 6000, text: "走吧" },
  ]);
  expect(joinSubtitleCues([cue(0, 1, "一"), cue(11, 12, "二")], { gapMs: 5 })).toHaveLength(2);
});
