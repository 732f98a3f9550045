import { type ChangedLines, changedLines } from "../text-diff/changed-lines";

/**
 * An editor writes a text in its own way, with other marks for lists or emphasis. Given the file's text, how the editor
 * writes it back unedited, and what it writes now, this is the file's text with nothing but the author's changes in it.
 * `readsSame` can refuse a result: marks of two kinds side by side may mean something else than either alone.
 */
export function keepUntouched(
  source: string,
  unedited: string,
  edited: string,
  readsSame: (text: string, other: string) => boolean,
): string {
  if (edited === unedited) return source;
  if (source === unedited) return edited;
  const texts: Texts = { file: source.split("\n"), unedited: unedited.split("\n"), edited: edited.split("\n") };
  const rewritten = changedLines(texts.unedited, texts.file);
  if (rewritten.length === 0) return edited;
  const edits = changedLines(texts.unedited, texts.edited);
  const byLetters = () => merge(texts, stretchesOf(rewritten, edits), mergeLetters);
  const byLines = () => merge(texts, stretchesOf(rewritten, edits));
  for (const attempt of [byLetters, byLines]) {
    const text = attempt().join("\n");
    if (readsSame(text, edited)) return text;
  }
  return edited;
}

/** The three writings, in lines or in letters. */
interface Texts {
  file: readonly string[];
  unedited: readonly string[];
  edited: readonly string[];
}

/** A part of the unedited writing, and by how much the file and the edited writing are longer in its place. */
interface Stretch {
  from: number;
  to: number;
  moreInFile: number;
  moreInEdited: number;
  isRewritten: boolean;
  isEdited: boolean;
}

/** Where the editor has rewritten something and the author has changed it too, both are one stretch. */
function stretchesOf(rewritten: readonly ChangedLines[], edits: readonly ChangedLines[]): Stretch[] {
  const growth = ({ from, to, otherFrom, otherTo }: ChangedLines) => otherTo - otherFrom - (to - from);
  const all: Stretch[] = [
    ...rewritten.map((at) => ({ ...at, moreInFile: growth(at), moreInEdited: 0, isRewritten: true, isEdited: false })),
    ...edits.map((at) => ({ ...at, moreInFile: 0, moreInEdited: growth(at), isRewritten: false, isEdited: true })),
  ].sort((a, b) => a.from - b.from || a.to - b.to);
  const stretches: Stretch[] = [];
  for (const next of all) {
    const last = stretches.at(-1);
    if (!last || next.from >= last.to) {
      stretches.push({ ...next });
      continue;
    }
    last.to = Math.max(last.to, next.to);
    last.moreInFile += next.moreInFile;
    last.moreInEdited += next.moreInEdited;
    last.isRewritten ||= next.isRewritten;
    last.isEdited ||= next.isEdited;
  }
  return stretches;
}

/** `settle` writes what both have changed; without it the edited writing holds there. */
function merge(texts: Texts, stretches: readonly Stretch[], settle = ({ edited }: Texts) => edited): string[] {
  const { file, unedited, edited } = texts;
  const pieces: (readonly string[])[] = [];
  let at = 0;
  let inFile = 0;
  let inEdited = 0;
  for (const { from, to, moreInFile, moreInEdited, isRewritten, isEdited } of stretches) {
    pieces.push(file.slice(at + inFile, from + inFile));
    const own = file.slice(from + inFile, to + inFile + moreInFile);
    const written = edited.slice(from + inEdited, to + inEdited + moreInEdited);
    if (!isEdited) pieces.push(own);
    else if (!isRewritten) pieces.push(written);
    else pieces.push(settle({ file: own, unedited: unedited.slice(from, to), edited: written }));
    at = to;
    inFile += moreInFile;
    inEdited += moreInEdited;
  }
  return [...pieces, file.slice(at + inFile)].flat();
}

function mergeLetters(lines: Texts): string[] {
  const letters = (text: readonly string[]) => [...text.join("\n")];
  const texts: Texts = { file: letters(lines.file), unedited: letters(lines.unedited), edited: letters(lines.edited) };
  const rewritten = changedLines(texts.unedited, texts.file);
  const edits = changedLines(texts.unedited, texts.edited);
  return merge(texts, stretchesOf(rewritten, edits)).join("").split("\n");
}
