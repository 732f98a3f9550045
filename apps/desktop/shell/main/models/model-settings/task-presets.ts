/*
 * Saves, lists, applies and deletes named copies of the task-model slots, one YAML file each in
 * the presets folder. Slots are read and written through `taskModels`, so a preset has the same
 * format as the slots file. Applying a preset also writes an `activePreset` line into the slots
 * file; any write without that option drops the line, which is how a later change of slots ends
 * the link. Requests that name a preset pass through `onPreset`, which checks the name and turns
 * exceptions into refusals.
 */
import { existsSync, readdirSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import {
  recordOf,
  type TaskPresetResult,
  type TaskPresetSummary,
  taskModelRecordSchema,
  taskPresetNameSchema,
} from "@tessary/shared-contracts";
import { givenText, readFlatFile } from "../../ground/flat-file";
import type { Logger } from "../../ground/logging/process-logger";
import { getModelDir } from "./model-folder";
import type { TaskModels } from "./task-models";

export interface TaskPresetsNeeds {
  home: string;
  taskModels: TaskModels;
  log: Logger;
}

/** Named sets of task-model slots. The slots in force remember which set they came from until somebody changes them. */
export function createTaskPresets({ home, taskModels, log }: TaskPresetsNeeds) {
  const { taskModelsFile, readTaskModelSlots, writeTaskModels } = taskModels;
  const presetsDir = join(getModelDir(home), "task-model-presets");
  const taskPresetPath = (name: string) => join(presetsDir, `${name}.yaml`);

  /** Runs an operation on the preset that a page names; what goes wrong is told by the answer alone. */
  const onPreset = (request: unknown, failure: string, work: (name: string) => TaskPresetResult): TaskPresetResult => {
    // The name becomes part of a file path, so it is checked before `work` can use it.
    const name = parsePresetName(recordOf(request)?.name);
    if (!name) return refuse("invalid-name");
    try {
      return work(name);
    } catch (err) {
      log.warn({ err, name }, failure);
      return refuse("operation-failed");
    }
  };

  // Tells which preset the slots in force came from. A marker whose preset file is gone counts as
  // unset and is logged; an unreadable slots file gives the same answer.
  const readActiveTaskPreset = (): string | undefined => {
    if (!existsSync(taskModelsFile)) return undefined;
    try {
      const marker = givenText(readFlatFile(taskModelsFile), "activePreset")?.trim();
      if (!marker || existsSync(taskPresetPath(marker))) return marker;
      log.warn({ marker }, "activePreset marker points at a missing preset file — reporting unset (dangling marker)");
    } catch (err) {
      log.warn({ err }, "task-models sidecar read failed — activePreset marker unreadable");
    }
    return undefined;
  };

  return {
    readActiveTaskPreset,

    listTaskPresets(): TaskPresetSummary[] {
      if (!existsSync(presetsDir)) return [];
      const files = readdirSync(presetsDir).filter((file) => file.endsWith(".yaml"));
      return files.sort().flatMap((file) => {
        const name = parsePresetName(basename(file, ".yaml"));
        if (!name) {
          log.warn({ file }, "task preset file name is not a legal preset name — skipped in list");
          return [];
        }
        // The reader logs a failure and returns `undefined` instead of throwing, so one unreadable
        // preset drops out of the list and the others still appear.
        const slots = Object.values(readTaskModelSlots(taskPresetPath(name)) ?? {});
        if (slots.length === 0) return [];
        // `fallbacks` is left out of a slot whose chain is empty, so its presence alone means
        // there is at least one entry.
        return [{ name, slotCount: slots.length, hasFallbacks: slots.some((slot) => slot.fallbacks !== undefined) }];
      });
    },

    /** Keeps the slots in force under this name, in place of what the name stood for. */
    saveTaskPreset: (request: unknown) =>
      onPreset(request, "task preset save failed", (name) => {
        const slots = readTaskModelSlots();
        if (!slots) return refuse("no-slots");
        // No `activePreset` is passed: the copy carries no marker, and the slots file isn't
        // touched.
        writeTaskModels(slots, { filePath: taskPresetPath(name) });
        return { ok: true };
      }),

    applyTaskPreset: (request: unknown) =>
      onPreset(request, "task preset apply failed — task-models sidecar left untouched", (name) => {
        const slots = readTaskModelSlots(taskPresetPath(name));
        // A missing file, an unreadable one and one without usable slots all end here, because the
        // reader returns `undefined` for each.
        if (!slots) return refuse("not-found");
        // Parsing comes before writing, so slots that the schema rejects throw into `onPreset`
        // while the slots file is still as it was.
        writeTaskModels(taskModelRecordSchema.parse(slots), { activePreset: name });
        return { ok: true };
      }),

    /** The slots in force stay as they are, whether they came from this preset or not. */
    deleteTaskPreset: (request: unknown) =>
      onPreset(request, "task preset delete failed", (name) => {
        if (!existsSync(taskPresetPath(name))) return refuse("not-found");
        // Has to be asked before the file is removed: afterwards the marker would point at
        // nothing, the answer would be `undefined`, and the marker would stay in the slots file.
        const isActive = readActiveTaskPreset() === name;
        rmSync(taskPresetPath(name));
        if (!isActive) return { ok: true };
        const slots = readTaskModelSlots();
        // Writing the same slots back without `activePreset` removes just the marker. The check
        // matters, since writing `undefined` would delete the slots file.
        if (slots) writeTaskModels(slots);
        else {
          const problem = "task preset delete: sidecar read failed — activePreset marker left in place";
          log.warn({ name }, `${problem}, assignments untouched`);
        }
        return { ok: true };
      }),
  };
}

function parsePresetName(value: unknown): string | undefined {
  return taskPresetNameSchema.safeParse(value).data;
}

const refuse = (error: Extract<TaskPresetResult, { ok: false }>["error"]): TaskPresetResult => ({ ok: false, error });
