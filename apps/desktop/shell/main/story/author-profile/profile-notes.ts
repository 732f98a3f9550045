import { appendFileSync, existsSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { atomicWriteFileSync, formatAttachmentTimestamp, getAuthorProfilePath } from "@tessary/desktop-agent";
import { type AppliedAuthorProfileNote, errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { readOptionalText } from "../../ground/optional-text";

// What agents have noted about the author, each note under a heading with its time. The file belongs to the author, who
// may write in it too: nothing here changes or removes what it holds.

/** Adds a note to the author's profile. */
export function appendAuthorProfileNote(log: Logger, note: string, now = new Date()): AppliedAuthorProfileNote {
  const filePath = getAuthorProfilePath();
  const text = sanitizeProfileNoteLines(note.trim());
  if (text === "") return { ok: false, reason: "note 为空（纯空白）" };
  try {
    mkdirSync(dirname(filePath), { recursive: true });
    const entry = formatAuthorProfileEntry(text, now);
    if (!existsSync(filePath)) {
      atomicWriteFileSync(filePath, entry);
      return { ok: true, filePath };
    }
    const profile = readAuthorProfileFile(log, filePath);
    if (!profile.ok)
      return { ok: false, reason: `无法读取当前档案（${profile.reason}）——请检查文件权限，或确认它是常规文件` };
    appendFileSync(filePath, entrySeparator(profile.content ?? "") + entry);
    return { ok: true, filePath };
  } catch (err) {
    log.warn({ err, filePath }, "[author_profile] append failed");
    return { ok: false, reason: errorMessage(err) };
  }
}

export const readAuthorProfileFile = (log: Logger, filePath: string) =>
  readOptionalText(log, filePath, "[author_profile] profile read failed");

export function formatAuthorProfileEntry(note: string, now = new Date()): string {
  return `## ${formatAttachmentTimestamp(now.getTime())}\n${note}\n`;
}

/** A note must not open a heading of its own, or it would pass for several. */
export function sanitizeProfileNoteLines(note: string): string {
  return note.replace(/^([^\S\r\n]*)(#+)/gm, (_, blanks, marks) => blanks + marks.replaceAll("#", "\\#"));
}

/** What goes between the profile so far and its next entry: they stand one blank line apart. */
function entrySeparator(profile: string): string {
  if (profile === "") return "";
  return profile.endsWith("\n") ? "\n" : "\n\n";
}

/** Empty when the profile has no entry. */
export function extractLastEntry(profile: string): string {
  const last = profile.lastIndexOf("\n## ");
  const text = profile.slice(last + 1).trim();
  return last !== -1 || text.startsWith("## ") ? text : "";
}

/** The end of the profile as it would be with the entry. */
export function previewTail(lastEntry: string, entry: string): string {
  return lastEntry === "" ? entry.trim() : `${lastEntry}\n\n${entry.trim()}`;
}
