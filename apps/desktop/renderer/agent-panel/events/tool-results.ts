/*
 * Takes the results of one tool step and sorts them into what the author sees or has to decide: a
 * tool message, background task entries, paused reviews, document and field proposals, and text
 * diffs. `handleToolEvent` leads through these in a fixed order, and the permission mode cuts in
 * partway, after the parts that every mode gets. What is pending is written to the store by
 * conversation, so it is kept for one out of view too; the message list and the toast concern the
 * one in view.
 */
import {
  isFilledText,
  type PatchField,
  PERMISSION_MODE_DEFAULT,
  type PermissionMode,
  type ProposalOrigin,
  recordOf,
  type SelectionAnchor,
  type StoredToolResult,
  type ToolEventData,
} from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import { tellKeptDrafts } from "../../store/chapter-review/tell-kept-drafts";
import { withWrittenChapter } from "../../store/chapter-review/written-chapter";
import { useToastStore } from "../../store/toasts";
import { extractAuthorProfilePatch, extractSettingMdPatch } from "../cards/result-contents";
import { extractEscalateFindingsFromMetadata } from "../escalate-findings";
import { isChapterRunSummaryLike, toolIdOf } from "../labels/tool-summary";
import { REVIEWED_TOOLS } from "../labels/tool-table";
import { recoverSelectionAnchorFromMessages } from "../pending/recover-anchor";
import type { AgentMessage, ChapterDiff, DocumentProposal, PassageDiff, TextDiff } from "../records";
import { upsertBgTaskEntry } from "./background-tasks";
import { childTagPrefix } from "./child-tag";
import { type EventPlace, isInView } from "./event-place";
import { fieldProposals, isFieldPatch } from "./field-proposals";
import { pausedReviewOf } from "./paused-review";
import { changeShownMessages } from "./placeholders";
import { changeEntry } from "./session-entry";
import { getSessionMode, getSessionProject } from "./session-memory";
import type { ChildSpeaker } from "./stream-buffers";

const PATCH_TOAST_MS = 3000;

/**
 * Lays before the author whatever the tools of one step ask of them. `child`: the tools are those of a child agent that
 * works in this conversation.
 */
export function handleToolEvent(place: EventPlace, data: ToolEventData, child?: ChildSpeaker): void {
  noteDispatchedTasks(place, data.results);
  showToolMessage(place, data, child);
  // Reviews, field proposals and text diffs are taken from these tools, with story sync as the one
  // addition below. Task entries and document proposals look at every result.
  const written = data.results.filter((result) => REVIEWED_TOOLS.has(toolIdOf(result)));
  for (const result of written) takeReview(place, result);
  // Ties a proposal to the tool message and the call within it, so that several results of one
  // step can be told apart.
  const originOf = ({ toolCallId: callId }: StoredToolResult): ProposalOrigin => ({ messageId: data.id, callId });
  const { pushPendingDiff } = place.store.getState();
  // Stands before the mode check, so document proposals are laid before the author in "readonly"
  // as well.
  for (const result of data.results) {
    const proposal = documentProposal(result.metadata, originOf(result));
    if (proposal) pushPendingDiff(place.sessionId, proposal);
  }
  // The mode is that of the conversation in `place`, also when a child's tools are handled. One
  // whose mode has not been heard of yet falls back to the default.
  const mode = getSessionMode(place.sessionId) ?? PERMISSION_MODE_DEFAULT;
  if (mode === "readonly") return;
  // The two lists must not overlap: a story sync tool that was also among the reviewed ones would
  // have its patches proposed twice.
  takeFieldProposals(place, [...written, ...data.results.filter(isStorySync)], originOf, child);
  for (const result of written) {
    const diff = textDiff(place, result, mode);
    if (diff) pushPendingDiff(place.sessionId, { ...diff, origin: originOf(result) });
  }
}

/** What a chapter has changed in the plan, proposed by the leader itself and not along with the chapter's run. */
const isStorySync = (result: StoredToolResult): boolean => toolIdOf(result) === "story_sync_apply";

function noteDispatchedTasks({ store, sessionId, projectPath }: EventPlace, results: readonly StoredToolResult[]) {
  // The event's own path comes first, then the remembered one. With neither, no entry is made for
  // any result.
  const path = projectPath ?? getSessionProject(sessionId);
  for (const { metadata } of results) {
    const { taskId, childSessionId, status, role, notify } = recordOf(metadata) ?? {};
    // A dispatch is known by the shape of its metadata and not by the tool's name. Results without
    // metadata fall out here, since the empty record has no `taskId`.
    if (!path || typeof taskId !== "string" || typeof childSessionId !== "string" || status !== "running") continue;
    // The tools of a step are told of together: a quick task may have ended before that.
    const known = store.getState().bgTasksByChildSession[childSessionId];
    // If task `bg` has been reported as completed and its "running" result arrives afterwards,
    // writing it would set the task back to work. Another task id in the same child session is let
    // through.
    if (known?.taskId === taskId && known.status !== "running") continue;
    // A `notify` that is missing or unknown counts as "toast", so the end of the task is not
    // passed over in silence.
    upsertBgTaskEntry(store, {
      childSessionId,
      taskId,
      parentSessionId: sessionId,
      status,
      projectPath: path,
      ...(typeof role === "string" && { role }),
      notify: notify === "wake" || notify === "silent" ? notify : "toast",
    });
  }
}

function showToolMessage(place: EventPlace, { id, results, batchId, batchKind }: ToolEventData, child?: ChildSpeaker) {
  const message: AgentMessage = {
    id,
    role: "tool",
    content: child ? childTagPrefix(child) : "",
    toolResults: results,
    createdAt: Date.now(),
    ...(batchId && { batchId }),
    ...(batchKind && { batchKind }),
  };
  // Makes a new array, because a change of the list is recognised by its identity.
  changeShownMessages(place, (messages) => [...messages, message]);
}

function takeReview({ store, sessionId }: EventPlace, result: StoredToolResult): void {
  const { metadata } = result;
  const findings = extractEscalateFindingsFromMetadata(metadata);
  if (findings) changeEntry(store, "escalateFindingsBySession", sessionId, () => findings);
  // The fallback to an empty record lets results without a summary pass through here without an
  // error.
  const { correctedDraft } = recordOf(metadata?.summary) ?? {};
  if (isFilledText(correctedDraft)) tellKeptDrafts(store.getState().resolvedLocale, [correctedDraft]);
  if (metadata?.type === "chapter_review") {
    // The pause is set before the waiting chapters are loaded. The loading is not awaited, so the
    // handler goes on with the other results of the step.
    store.getState().setPausedReview(sessionId, pausedReviewOf(metadata));
    // An earlier text of the chapter may still be on offer, perhaps of another conversation.
    void store.getState().loadWaitingChapters();
  } else if (toolIdOf(result) === "write_chapter" && isChapterRunSummaryLike(metadata?.summary)) {
    // Only a run that took place ends the pause; a refused one leaves the draft waiting.
    store.getState().clearPausedReviewFor(sessionId);
    // The id from the acceptance wins over the one in the result's data, and blank ones are passed
    // over. With no acceptance and `data.chapterId` "3", the chapter is "3"; with neither it stays
    // undefined.
    const { chapter_accept: accepted, draftTitle, status } = metadata.summary;
    // A chapter that the story did not have yet is told of by its candidate alone.
    const chapterId = [recordOf(accepted)?.chapterId, recordOf(metadata.data)?.chapterId].find(isFilledText);
    const written = { chapterId, draftTitle: isFilledText(draftTitle) ? draftTitle : undefined };
    // Works from the state at the moment of writing, so that the entries of other conversations
    // are carried over.
    store.setState(({ chainRunBySession }) => ({
      chainRunBySession: withWrittenChapter(chainRunBySession, sessionId, written),
    }));
    // A run that has broken off leaves its draft waiting.
    if (status !== "completed") void store.getState().loadWaitingChapters();
  }
}

/** A change of a setting document, or a note about the author. */
function documentProposal(metadata: unknown, origin: ProposalOrigin): DocumentProposal | undefined {
  // A result that holds both kinds yields the setting alone, as the first match returns.
  const setting = extractSettingMdPatch(metadata);
  if (setting) return { ...setting, kind: "setting", id: crypto.randomUUID(), origin };
  const profile = extractAuthorProfilePatch(metadata);
  return profile && { ...profile, kind: "profile", id: crypto.randomUUID(), origin };
}

function takeFieldProposals(
  place: EventPlace,
  results: readonly StoredToolResult[],
  originOf: (result: StoredToolResult) => ProposalOrigin,
  child?: ChildSpeaker,
): void {
  const { store, sessionId } = place;
  const { fieldMetadata, resolvedLocale, setPendingPatch } = store.getState();
  const versions: Partial<Record<PatchField, { version: number }>> = fieldMetadata;
  // With version 4 stored this gives 5, with none it gives 1. The versions are read once for the
  // step, so asking twice for one field gives the same number.
  const nextVersion = (field: PatchField) => (versions[field]?.version ?? 0) + 1;
  const patches = results.flatMap((result) => {
    const toolId = toolIdOf(result);
    // A child with the role `planner` that calls `outline_update` becomes "outline_update（planner
    // 子代理）".
    const producer = child ? `${toolId}（${child.role} 子代理）` : toolId;
    // Story sync keeps its patches at the top of its metadata; they are moved under the key by
    // which a chapter's run carries them, so that one collector serves both.
    const metadata = isStorySync(result) ? { storySyncPatches: result.metadata?.patches } : result.metadata;
    const proposals = metadata ? fieldProposals(metadata, producer, nextVersion) : [];
    return proposals.map((proposal) => ({ ...proposal, id: crypto.randomUUID(), origin: originOf(result) }));
  });
  // Most steps propose nothing; stopping here keeps them from writing an empty patch or raising a
  // toast.
  if (patches.length === 0) return;
  // Comes before the check of the view, so the proposals of a conversation out of view wait there
  // silently. A later step of the same conversation adds to them.
  setPendingPatch(sessionId, { runId: sessionId, createdAt: new Date().toISOString(), patches });
  if (!isInView(place)) return;
  useToastStore.getState().showToast(translate(resolvedLocale, "agent.patchArrived"), "info", PATCH_TOAST_MS);
}

function textDiff(place: EventPlace, result: StoredToolResult, mode: PermissionMode): TextDiff | undefined {
  const { metadata } = result;
  // Field patches have been taken as proposals already and must not appear as text diffs too.
  if (!metadata || isFieldPatch(metadata)) return undefined;
  // Decided before the mode is looked at: a rewritten passage is put to the author in "auto" too,
  // whereas a chapter is not.
  if (metadata.type === "passage") return passageDiff(place, result, metadata);
  return mode === "auto" ? undefined : chapterDiff(result, metadata);
}

type Metadata = Record<string, unknown>;

const textOf = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);

function passageDiff(place: EventPlace, result: StoredToolResult, metadata: Metadata): PassageDiff | undefined {
  const { originalText, originalQuote, replacement } = metadata;
  const given = recordOf(metadata.anchor);
  // The first of the three that has text is the passage to be replaced. Without one there is
  // nothing to find, and no diff is made. The replacement may be empty, which stands for removing
  // the passage.
  const original = [originalText, originalQuote, given?.quote].find(isFilledText);
  if (!original || typeof replacement !== "string") return undefined;
  const chapterId = textOf(metadata.chapterId);
  const filePath = textOf(metadata.filePath);
  // A function, so that the messages are searched just when the tool gave no anchor. The store
  // holds the messages of the conversation in view, so for another one the search would look in
  // the wrong list.
  const recovered = () =>
    isInView(place)
      ? recoverSelectionAnchorFromMessages(place.store.getState(), original, chapterId, filePath)
      : undefined;
  // The tool hands back the anchor that the window gave it with the author's selection.
  const anchor = (given as SelectionAnchor | undefined) ?? recovered();
  // A missing anchor does not prevent the diff. Optional values are left out as keys instead of
  // being set to undefined.
  return {
    kind: "passage",
    id: crypto.randomUUID(),
    toolId: toolIdOf(result),
    sourceType: chapterId ? "chapter" : "file",
    originalText: original,
    replacement,
    ...(chapterId !== undefined && { chapterId }),
    ...(filePath !== undefined && { filePath }),
    ...(anchor && { anchor }),
  };
}

/** The file has been written already; in mode "auto" it stays so unasked. */
function chapterDiff(result: StoredToolResult, metadata: Metadata): ChapterDiff | undefined {
  const { content, previousContent, existedBefore } = metadata;
  // Without any text there is nothing to compare, so an empty chapter gives no diff.
  if (!isFilledText(content)) return undefined;
  const chapterId = textOf(metadata.chapterId);
  const filePath = textOf(metadata.filePath);
  // `previousContent` is passed on when it is null, which differs from a tool that said nothing
  // about it; in that case the key is absent.
  return {
    kind: "chapter",
    id: crypto.randomUUID(),
    toolId: toolIdOf(result),
    content,
    fileName: textOf(metadata.fileName) ?? "unknown",
    ...(chapterId !== undefined && { chapterId }),
    ...(filePath !== undefined && { filePath }),
    ...((typeof previousContent === "string" || previousContent === null) && { previousContent }),
    ...(typeof existedBefore === "boolean" && { existedBefore }),
  };
}
