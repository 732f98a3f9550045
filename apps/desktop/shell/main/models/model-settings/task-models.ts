import { rmSync, statSync } from "node:fs";
import { join } from "node:path";
import {
  flatText,
  type SlotAssignment,
  type SlotFallbackEntry,
  type TaskModelRecord,
  type TaskModelSlot,
  taskModelSlotSchema,
} from "@tessary/shared-contracts";
import {
  type FlatLines,
  givenText,
  hasTrailingComment,
  type NewFlatLines,
  readFlatFile,
  type WarnOfLine,
  writeFlatFile,
} from "../../ground/flat-file";
import type { Logger } from "../../ground/logging/process-logger";
import { getModelDir } from "./model-folder";
import { readSlotPolicyFields } from "./slot-thinking";

export interface TaskModelsWrite {
  filePath?: string;
  /** The preset from which these slots were just taken. */
  activePreset?: string;
}

export type TaskModels = ReturnType<typeof createTaskModels>;

/** Which model does which kind of work. Every model call asks, so an unchanged file is read once. */
export function createTaskModels(home: string, log: Logger) {
  const taskModelsFile = join(getModelDir(home), "task-models.yaml");
  let taskModelsCache: { mtimeMs: number; size: number; slots: TaskModelRecord | undefined } | undefined;
  /** The slots that the pages hold; unknown until the pages have asked for them. */
  let shownSlots: TaskModelRecord | undefined;

  /** Throws when the file is there and cannot be read. */
  const readSlots = (path: string): TaskModelRecord | undefined => {
    const stats = statusOf(path);
    if (!stats) return undefined;
    const { mtimeMs, size } = stats;
    const isCacheable = path === taskModelsFile;
    if (isCacheable && taskModelsCache?.mtimeMs === mtimeMs && taskModelsCache.size === size) {
      return taskModelsCache.slots;
    }
    const slots = slotsIn(readFlatFile(path), log);
    if (isCacheable) taskModelsCache = { mtimeMs, size, slots };
    return slots;
  };

  return {
    taskModelsFile,

    /** The pages hold these slots from now on. Only those can be missing from what they save because the author said so. */
    noteShownSlots(slots: TaskModelRecord = {}): void {
      shownSlots = slots;
    },

    /**
     * What to write when the pages save the slots `given`: these, and those of the file that the pages were never shown
     * because it could not be read. Nothing when the file stays as it is.
     */
    slotsToSave(given: TaskModelRecord = {}): TaskModelRecord | undefined {
      if (!shownSlots) return given;
      if (Object.keys({ ...shownSlots, ...given }).length === 0) return undefined;
      const slots = { ...given };
      try {
        const stored = readSlots(taskModelsFile);
        for (const slot of taskModelSlotSchema.options) if (!shownSlots[slot]) slots[slot] ??= stored?.[slot];
      } catch {
        throw new Error("各环节的模型指派暂时读不出来，这次没有保存任何改动，请稍后再试。");
      }
      return slots;
    },

    /** Nothing when no slot has a model of its own, or when the file cannot tell. */
    readTaskModelSlots(path = taskModelsFile): TaskModelRecord | undefined {
      try {
        return readSlots(path);
      } catch (err) {
        // Not remembered: another program may hold the file for a moment, and the author's choices count again after it.
        log.warn({ err }, "task-models sidecar read failed — every slot falls back to auto-pick");
        return undefined;
      }
    },

    writeTaskModels(slots: TaskModelRecord | undefined, { filePath, activePreset }: TaskModelsWrite = {}): void {
      const path = filePath ?? taskModelsFile;
      const lines = linesOfSlots(slots ?? {});
      if (lines.size > 0) {
        writeFlatFile(path, activePreset ? new Map([["activePreset", flatText(activePreset)], ...lines]) : lines);
        // Two writes within the clock's resolution can leave the same time and size behind.
        taskModelsCache = undefined;
        return;
      }
      try {
        rmSync(path, { force: true });
      } catch (err) {
        log.warn({ err }, "task-models sidecar removal failed — stale slot designations may survive this save");
      }
    },
  };
}

function linesOfSlots(slots: TaskModelRecord): NewFlatLines {
  const lines: NewFlatLines = new Map();
  for (const [slot, assignment] of Object.entries(slots)) {
    if (!assignment) continue;
    addModelChoice(lines, slot, assignment);
    for (const [index, entry] of (assignment.fallbacks ?? []).entries()) {
      addModelChoice(lines, `${slot}.fallbacks.${index}`, entry);
    }
  }
  return lines;
}

function addModelChoice(lines: NewFlatLines, prefix: string, choice: SlotFallbackEntry): void {
  lines.set(`${prefix}.keyId`, flatText(choice.keyId));
  lines.set(`${prefix}.modelId`, flatText(choice.modelId));
  if (choice.thinking) lines.set(`${prefix}.thinking`, choice.thinking);
  if (choice.thinkingCustom) lines.set(`${prefix}.thinkingCustom`, flatText(choice.thinkingCustom));
}

function slotsIn(lines: FlatLines, log: Logger): TaskModelRecord | undefined {
  const slots: TaskModelRecord = {};
  for (const slot of taskModelSlotSchema.options) {
    const model = modelIn(lines, slot);
    if (model === "commented") {
      const problem = 'task-models sidecar: entry value contains a trailing comment (" #") — slot skipped';
      log.warn({ slot }, `${problem}; write "key: value" lines without trailing comments`);
    } else if (model) {
      slots[slot] = readAssignment(lines, slot, model, log);
    }
  }
  return Object.keys(slots).length > 0 ? slots : undefined;
}

function readAssignment(lines: FlatLines, slot: TaskModelSlot, model: ModelChoice, log: Logger): SlotAssignment {
  const warn: WarnOfLine = (place, message) => log.warn({ slot, ...place }, `task-models sidecar: ${message}`);
  const main = { ...model, ...readSlotPolicyFields(lines, slot, model.modelId, "slot.thinking", warn) };
  const fallbacks: SlotFallbackEntry[] = [];
  for (let entry = 0; ; entry++) {
    const prefix = `${slot}.fallbacks.${entry}`;
    const next = modelIn(lines, prefix);
    if (!next) break;
    if (next === "commented") {
      warn({ entry }, 'fallback entry value contains a trailing comment (" #") — chain stops at this entry');
      break;
    }
    if ([main, ...fallbacks].some(({ keyId, modelId }) => keyId === next.keyId && modelId === next.modelId)) {
      const problem = "duplicate fallback entry (matches the main assignment or an earlier entry) — entry dropped";
      warn({ entry, ...next }, problem);
      continue;
    }
    const warnOfEntry: WarnOfLine = (place, message) => warn({ entry, ...place }, message);
    const policy = readSlotPolicyFields(lines, prefix, next.modelId, `slot.fallbacks.${entry}.thinking`, warnOfEntry);
    fallbacks.push({ ...next, ...policy });
  }
  return fallbacks.length > 0 ? { ...main, fallbacks } : main;
}

interface ModelChoice {
  keyId: string;
  modelId: string;
}

/** "commented" where a note follows the value: the format has no such notes, so it would count as part of the id. */
function modelIn(lines: FlatLines, prefix: string): ModelChoice | "commented" | undefined {
  const keyId = givenText(lines, `${prefix}.keyId`);
  const modelId = givenText(lines, `${prefix}.modelId`);
  if (!keyId || !modelId) return undefined;
  if (hasTrailingComment(keyId) || hasTrailingComment(modelId)) return "commented";
  return { keyId: keyId.trim(), modelId: modelId.trim() };
}

function statusOf(path: string) {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}
