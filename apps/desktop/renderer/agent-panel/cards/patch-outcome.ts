/*
 * Works out which patches among the tool results the author has yet to answer. A key is derived
 * from a result and its patch, and the patch counts as resolved once that key is among the
 * recorded outcomes. The pending lists run over the tool results of the messages in order and keep
 * the unresolved ones. A result without a readable patch counts as resolved and so drops out.
 */
import type { PatchOutcomes } from "../../store/patch-outcomes/kept-outcomes";
import type { ToolResultView } from "../labels/tool-summary";
import type { AgentMessage } from "../records";
import {
  type AuthorProfilePatch,
  extractAuthorProfilePatch,
  extractSettingMdPatch,
  type SettingMdPatch,
} from "./result-contents";

/** The author's answer is remembered under it, also over a restart. */
export function settingMdPatchCardKey({ toolCallId }: ToolResultView, { settingId, actions }: SettingMdPatch): string {
  if (toolCallId) return `setting-md:${toolCallId}`;
  // Without a call id the patch itself has to identify the card: two actions on "hero", the first
  // anchored at "tall", give "setting-md:hero:2:tall". An anchor goes before a title, and with
  // neither the key ends in a colon.
  const [first] = actions;
  const anchor = first && "anchor" in first ? first.anchor.quote : undefined;
  const title = first && "title" in first ? first.title : undefined;
  return `setting-md:${settingId}:${actions.length}:${anchor ?? title ?? ""}`;
}

/**
 * Without a call id, the note "Likes rain" over an empty text gives "author-profile:Likes rain:0".
 * Answers are stored under these keys, so another format would make answered patches count as
 * pending again.
 */
export const authorProfilePatchCardKey = ({ toolCallId }: ToolResultView, { note, before }: AuthorProfilePatch) =>
  `author-profile:${toolCallId || `${note.slice(0, 60)}:${before.length}`}`;

export function isSettingMdPatchResolved(result: ToolResultView, resolved: PatchOutcomes = {}): boolean {
  const patch = extractSettingMdPatch(result.metadata);
  return !patch || settingMdPatchCardKey(result, patch) in resolved;
}

export function isAuthorProfilePatchResolved(result: ToolResultView, resolved: PatchOutcomes = {}): boolean {
  const patch = extractAuthorProfilePatch(result.metadata);
  return !patch || authorProfilePatchCardKey(result, patch) in resolved;
}

const resultsOf = (messages: readonly AgentMessage[]) => messages.flatMap(({ toolResults = [] }) => toolResults);

/** Oldest first. */
export const pendingSettingMdPatchResults = (messages: readonly AgentMessage[], resolved?: PatchOutcomes) =>
  resultsOf(messages).filter((result) => !isSettingMdPatchResolved(result, resolved));

export const pendingAuthorProfilePatchResults = (messages: readonly AgentMessage[], resolved?: PatchOutcomes) =>
  resultsOf(messages).filter((result) => !isAuthorProfilePatchResolved(result, resolved));
