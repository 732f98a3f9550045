import { replaceRange, type SelectionAnchor, type TextRange } from "@tessary/shared-contracts";
import type { FileTab } from "../../store/file-tabs/file-tab";
import type { PassageCandidate, PassageDiff, PassageResolve } from "../records";
import { locatePassage, makeExcerpt } from "./locate-passage";
import { passageFile } from "./target-file";
import { openTab, type TextFiles, writeThroughTab } from "./text-files";

export type AcceptOutcome = "done" | "unreadable" | "unsaved";

/** Puts the new passage where the old one stands now. In doubt nothing changes, and the places come back. */
export async function applyPassage(
  files: TextFiles,
  diff: PassageDiff,
  anchor: SelectionAnchor | undefined,
): Promise<AcceptOutcome | PassageResolve> {
  const tab = await tabOf(files, diff);
  if (!tab) return "unreadable";
  const location = locatePassage(tab.content, diff.originalText, anchor);
  if (location.status === "unique") return splice(files, tab, location, diff.replacement);
  const { id: diffId, sourceType, chapterId, filePath, originalText, replacement } = diff;
  return {
    diffId,
    sourceType,
    chapterId,
    filePath,
    originalText,
    replacement,
    reason: location.status,
    candidates: location.candidates,
  };
}

/** Puts the new passage where the author said; "moved" when something else stands there by now. */
export async function applyPassageAt(
  files: TextFiles,
  diff: PassageDiff,
  reason: PassageResolve["reason"],
  place: PassageCandidate,
): Promise<AcceptOutcome | "moved"> {
  const tab = await tabOf(files, diff);
  if (!tab) return "unreadable";
  const shown = makeExcerpt(tab.content, place.from, place.to, reason === "not-found" ? 0 : undefined);
  return shown === place.excerpt ? splice(files, tab, place, diff.replacement) : "moved";
}

async function tabOf(files: TextFiles, diff: PassageDiff): Promise<FileTab | undefined> {
  const path = passageFile(files.get(), diff);
  return path ? openTab(files, path) : undefined;
}

async function splice(files: TextFiles, tab: FileTab, place: TextRange, replacement: string): Promise<AcceptOutcome> {
  const text = replaceRange(tab.content, place, replacement);
  return (await writeThroughTab(files, tab, text)) ? "done" : "unsaved";
}
