import { finalize, type SubtitleCue, type SubtitleParse } from "./subtitle-cues";
import { normalizeContent, readTime } from "./subtitle-text";

/** The columns of dialogue lines in a file that does not name them. */
export const ASS_DEFAULT_FORMAT: readonly string[] =
  "Layer,Start,End,Style,Name,MarginL,MarginR,MarginV,Effect,Text".split(",");

const EVENT_LINE = /^(format|dialogue):(.*)$/is;
const TIME = /^\d{1,2}:\d{1,2}:\d{1,2}[.,]\d{1,2}/;

/** Texts of one layer and style, such as the dialogue, its translation or the signs in the picture. */
interface Track {
  label: string;
  cues: SubtitleCue[];
  /** Without white space. */
  textLength: number;
}

/** Advanced SubStation. Of several tracks only the fullest is kept: the others repeat it or interrupt it. */
export function parseAss(content: string): SubtitleParse {
  const { tracks, unreadableLines } = readTracks(normalizeContent(content));
  const notes: string[] = [];
  const fullest = tracks.reduce<Track | undefined>(
    (best, track) => (best && best.textLength >= track.textLength ? best : track),
    undefined,
  );
  if (fullest && tracks.length > 1) {
    const dropped = tracks.filter((track) => track !== fullest).map(({ label }) => label);
    notes.push(`多轨字幕：保留文本量最大的 ${fullest.label}（丢弃 ${dropped.join("、")}）`);
  }
  if (unreadableLines > 0) notes.push(`跳过 ${unreadableLines} 行无法解析的 Dialogue 行`);
  return finalize(
    (fullest?.cues ?? []).sort((a, b) => a.startMs - b.startMs),
    notes,
  );
}

function readTracks(text: string): { tracks: Track[]; unreadableLines: number } {
  const tracks = new Map<string, Track>();
  let columns = ASS_DEFAULT_FORMAT;
  let unreadableLines = 0;
  for (const [, kind = "", values = ""] of eventLines(text)) {
    if (kind.toLowerCase() === "format") {
      columns = values.split(",").map((name) => name.trim());
      continue;
    }
    const dialogue = readDialogue(values, columns);
    if (!dialogue) unreadableLines++;
    if (!dialogue?.cue.text) continue;
    const { label, cue } = dialogue;
    const track = tracks.get(label) ?? { label, cues: [], textLength: 0 };
    track.cues.push(cue);
    track.textLength += cue.text.replace(/\s/g, "").length;
    tracks.set(label, track);
  }
  return { tracks: [...tracks.values()], unreadableLines };
}

function eventLines(text: string): RegExpExecArray[] {
  const lines: RegExpExecArray[] = [];
  let isInEvents = false;
  for (const rawLine of text.split("\n")) {
    const line = rawLine.trim();
    if (line.startsWith("[")) isInEvents = line.toLowerCase() === "[events]";
    const event = isInEvents && EVENT_LINE.exec(line);
    if (event) lines.push(event);
  }
  return lines;
}

function readDialogue(values: string, columns: readonly string[]): { label: string; cue: SubtitleCue } | undefined {
  const parts = values.split(",");
  if (parts.length < columns.length) return undefined;
  // The last column is the text, whose own commas divide nothing.
  const fields = [...parts.slice(0, columns.length - 1), parts.slice(columns.length - 1).join(",")];
  const field = (name: string) => fields[columns.indexOf(name)]?.trim();

  const start = TIME.exec(field("Start") ?? "")?.[0];
  const end = TIME.exec(field("End") ?? "")?.[0];
  const text = field("Text");
  if (start === undefined || end === undefined || text === undefined) return undefined;

  const track = Number.parseInt(field("Layer") ?? "", 10) || 0;
  const style = field("Style");
  return {
    label: style ? `Layer ${track}/${style}` : `Layer ${track}`,
    cue: { startMs: readTime(start), endMs: readTime(end), text: cleanAssText(text), track },
  };
}

function cleanAssText(text: string): string {
  return withoutOverrides(text)
    .replace(/\\n/gi, "\n")
    .replaceAll("\\h", " ")
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "")
    .join("\n");
}

/** Drops the style commands in braces, and the drawings that some of them begin: their outlines are written as text. */
function withoutOverrides(text: string): string {
  let visible = "";
  let isDrawing = false;
  for (let at = 0; at < text.length; ) {
    const opening = text.indexOf("{", at);
    const closing = opening === -1 ? -1 : text.indexOf("}", opening);
    const end = closing === -1 ? text.length : opening;
    if (!isDrawing) visible += text.slice(at, end);
    if (closing === -1) break;
    for (const [, scale] of text.slice(opening, closing).matchAll(/\\p([+-]?\d+)/g)) isDrawing = Number(scale) !== 0;
    at = closing + 1;
  }
  return visible;
}
