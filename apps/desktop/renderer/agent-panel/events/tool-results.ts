import {
  isFilledText,
  type PatchField,
  PERMISSION_MODE_DEFAULT,
  type PermissionMode,
  recordOf,
  type SelectionAnchor,
  type StoredToolResult,
  type ToolEventData,
} from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import { tellKeptDrafts } from "../../store/chapter-review/tell-kept-drafts";
import { withWrittenChapter } from "../../store/chapter-review/written-chapter";
import { useToastStore } from "../../store/toasts";
import { extractEscalateFindingsFromMetadata } from "../escalate-findings";
import { isChapterRunSummaryLike, toolIdOf } from "../labels/tool-summary";
import { WRITE_TOOLS } from "../labels/tool-table";
import { recoverSelectionAnchorFromMessages } from "../pending/recover-anchor";
import type { AgentMessage, ChapterDiff, PassageDiff } from "../records";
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
  const written = data.results.filter((result) => WRITE_TOOLS.has(toolIdOf(result)));
  for (const result of written) takeReview(place, result);
  const mode = getSessionMode(place.sessionId) ?? PERMISSION_MODE_DEFAULT;
  if (mode === "readonly") return;
  takeFieldProposals(place, written, child);
  for (const result of written) takeDiff(place, result, mode);
}

function noteDispatchedTasks({ store, sessionId, projectPath }: EventPlace, results: readonly StoredToolResult[]) {
  const path = projectPath ?? getSessionProject(sessionId);
  for (const { metadata } of results) {
    const { taskId, childSessionId, status, role, notify } = recordOf(metadata) ?? {};
    if (!path || typeof taskId !== "string" || typeof childSessionId !== "string" || status !== "running") continue;
    // The tools of a step are told of together: a quick task may have ended before that.
    const known = store.getState().bgTasksByChildSession[childSessionId];
    if (known?.taskId === taskId && known.status !== "running") continue;
    upsertBgTaskEntry(store, {
      ...{ childSessionId, taskId, parentSessionId: sessionId, status, projectPath: path },
      ...(typeof role === "string" && { role }),
      notify: notify === "wake" || notify === "silent" ? notify : "toast",
    });
  }
}

function showToolMessage(place: EventPlace, { id, results, batchId, batchKind }: ToolEventData, child?: ChildSpeaker) {
  const message: AgentMessage = {
    ...{ id, role: "tool", content: child ? childTagPrefix(child) : "", toolResults: results, createdAt: Date.now() },
    ...(batchId && { batchId }),
    ...(batchKind && { batchKind }),
  };
  changeShownMessages(place, (messages) => [...messages, message]);
}

function takeReview({ store, sessionId }: EventPlace, result: StoredToolResult): void {
  const { metadata } = result;
  const findings = extractEscalateFindingsFromMetadata(metadata);
  if (findings) changeEntry(store, "escalateFindingsBySession", sessionId, () => findings);
  const { correctedDraft } = recordOf(metadata?.summary) ?? {};
  if (isFilledText(correctedDraft)) tellKeptDrafts(store.getState().resolvedLocale, [correctedDraft]);
  if (metadata?.type === "chapter_review") {
    store.getState().setPausedReview(sessionId, pausedReviewOf(metadata));
    // An earlier text of the chapter may still be on offer, perhaps of another conversation.
    void store.getState().loadWaitingChapters();
  } else if (toolIdOf(result) === "write_chapter" && isChapterRunSummaryLike(metadata?.summary)) {
    // Only a run that took place ends the pause; a refused one leaves the draft waiting.
    store.getState().clearPausedReviewFor(sessionId);
    const { chapter_accept: accepted, draftTitle } = metadata.summary;
    // A chapter that the story did not have yet is told of by its candidate alone.
    const chapterId = [recordOf(accepted)?.chapterId, recordOf(metadata.data)?.chapterId].find(isFilledText);
    const written = { chapterId, draftTitle: isFilledText(draftTitle) ? draftTitle : undefined };
    store.setState(({ chainRunBySession }) => ({
      chainRunBySession: withWrittenChapter(chainRunBySession, sessionId, written),
    }));
  }
}

function takeFieldProposals(place: EventPlace, results: readonly StoredToolResult[], child?: ChildSpeaker): void {
  const { store, sessionId } = place;
  const { fieldMetadata, resolvedLocale, setPendingPatch } = store.getState();
  const versions: Partial<Record<PatchField, { version: number }>> = fieldMetadata;
  const nextVersion = (field: PatchField) => (versions[field]?.version ?? 0) + 1;
  const patches = results.flatMap((result) => {
    const toolId = toolIdOf(result);
    const producer = child ? `${toolId}（${child.role} 子代理）` : toolId;
    return result.metadata ? fieldProposals(result.metadata, producer, nextVersion) : [];
  });
  if (patches.length === 0) return;
  setPendingPatch(sessionId, { runId: sessionId, createdAt: new Date().toISOString(), patches });
  if (!isInView(place)) return;
  useToastStore.getState().showToast(translate(resolvedLocale, "agent.patchArrived"), "info", PATCH_TOAST_MS);
}

function takeDiff(place: EventPlace, result: StoredToolResult, mode: PermissionMode): void {
  const { metadata } = result;
  if (!metadata || isFieldPatch(metadata)) return;
  const diff =
    metadata.type === "passage"
      ? passageDiff(place, result, metadata)
      : mode !== "auto" && chapterDiff(result, metadata);
  if (diff) place.store.getState().pushPendingDiff(place.sessionId, diff);
}

type Metadata = Record<string, unknown>;

const textOf = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);

function passageDiff(place: EventPlace, result: StoredToolResult, metadata: Metadata): PassageDiff | undefined {
  const { originalText, originalQuote, replacement } = metadata;
  const given = recordOf(metadata.anchor);
  const original = [originalText, originalQuote, given?.quote].find(isFilledText);
  if (!original || typeof replacement !== "string") return undefined;
  const chapterId = textOf(metadata.chapterId);
  const filePath = textOf(metadata.filePath);
  const recovered = () =>
    isInView(place)
      ? recoverSelectionAnchorFromMessages(place.store.getState(), original, chapterId, filePath)
      : undefined;
  // The tool hands back the anchor that the window gave it with the author's selection.
  const anchor = (given as SelectionAnchor | undefined) ?? recovered();
  return {
    ...{ kind: "passage", id: crypto.randomUUID(), toolId: toolIdOf(result) },
    ...{ sourceType: chapterId ? "chapter" : "file", originalText: original, replacement },
    ...(chapterId !== undefined && { chapterId }),
    ...(filePath !== undefined && { filePath }),
    ...(anchor && { anchor }),
  };
}

/** The file has been written already; in mode "auto" it stays so unasked. */
function chapterDiff(result: StoredToolResult, metadata: Metadata): ChapterDiff | undefined {
  const { content, previousContent, existedBefore } = metadata;
  if (!isFilledText(content)) return undefined;
  const chapterId = textOf(metadata.chapterId);
  const filePath = textOf(metadata.filePath);
  return {
    ...{ kind: "chapter", id: crypto.randomUUID(), toolId: toolIdOf(result), content },
    ...{ toolCallId: result.toolCallId, fileName: textOf(metadata.fileName) ?? "unknown" },
    ...(chapterId !== undefined && { chapterId }),
    ...(filePath !== undefined && { filePath }),
    ...((typeof previousContent === "string" || previousContent === null) && { previousContent }),
    ...(typeof existedBefore === "boolean" && { existedBefore }),
  };
}
