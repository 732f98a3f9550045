import { z } from "zod";
import type { JsonValue } from "../record-rules/json-value";
import { isRecord } from "../text/record";
import { type CollectionTexts, createCollectionTexts } from "./collection-texts";
import { deleteState, parsePointer, readMember, writeState } from "./json-pointer";
import type { ReducedState, WorldPatch, WorldPatchSource } from "./world-records";

/** Amendments are applied after the derived patches of the same story time, and so they win. */
export const SOURCE_ORDER: Record<WorldPatchSource, number> = { derived: 0, amendment: 1 };

/** A list may hold equal elements; a collection is an array used as a set. */
export const WORLD_KINDS = ["scalar", "list", "collection", "object"] as const;
export type WorldKind = (typeof WORLD_KINDS)[number];

export interface PatchFoldOptions {
  /** Declares the kind of the value at a path. Where it answers nothing, the value found there tells. */
  kindResolver?: (path: string) => WorldKind | undefined;
}

/** "broken-relative": the patch builds on a value that is not there. */
export const worldIssueCodeSchema = z.enum(["broken-relative", "invalid-op"]);
export type WorldIssueCode = z.infer<typeof worldIssueCodeSchema>;

/** A patch that was refused and changed nothing. */
export interface WorldIssue {
  code: WorldIssueCode;
  path: string;
  message: string;
}

export interface FoldedState {
  state: ReducedState;
  issues: WorldIssue[];
}

export type FoldablePatch = Pick<WorldPatch, "path" | "op" | "value" | "source" | "storyTime">;

/** The state that `patches` make of `seed`. A bad patch never stops the fold: it is passed over and reported. */
export function applyPatches(
  seed: ReducedState,
  patches: readonly FoldablePatch[],
  options?: PatchFoldOptions,
): FoldedState {
  const { state, issues, apply } = startPatchFold(seed, options);
  apply(patches);
  return { state, issues };
}

/** The state of one subject up to and including story time `at`, or its latest. */
export function reduceSubject(
  patches: readonly WorldPatch[],
  subjectId: string,
  at?: number,
  options?: PatchFoldOptions,
): FoldedState {
  const own = patches.filter((patch) => patch.subjectId === subjectId && (at === undefined || patch.storyTime <= at));
  return applyPatches({}, own, options);
}

export interface PatchFold extends FoldedState {
  /** Goes on with further patches, none of them earlier in story time than those before. */
  apply(patches: readonly FoldablePatch[]): void;
}

/** A fold to look at on the way: `state` is one working copy that every call changes. */
export function startPatchFold(seed: ReducedState, { kindResolver }: PatchFoldOptions = {}): PatchFold {
  const state = cloneReducedState(seed);
  const issues: WorldIssue[] = [];
  const collections = createCollectionTexts();
  return {
    state,
    issues,
    apply(patches) {
      for (const patch of inFoldOrder(patches)) {
        const refusal = applyPatch(state, patch, kindResolver, collections);
        if (refusal) issues.push({ code: refusal.code, path: patch.path, message: refusal.message });
      }
    },
  };
}

export function cloneReducedState(state: ReducedState): ReducedState {
  return Object.fromEntries(Object.entries(state).map(([name, member]) => [name, copyOf(member)]));
}

export function resolveKind(
  path: string,
  current: JsonValue | undefined,
  kindResolver?: PatchFoldOptions["kindResolver"],
): WorldKind {
  const declared = kindResolver?.(path);
  if (declared) return declared;
  if (Array.isArray(current)) return "list";
  return isRecord(current) ? "object" : "scalar";
}

function inFoldOrder(patches: readonly FoldablePatch[]): FoldablePatch[] {
  return patches.toSorted((a, b) => a.storyTime - b.storyTime || SOURCE_ORDER[a.source] - SOURCE_ORDER[b.source]);
}

type Refusal = Omit<WorldIssue, "path">;

function applyPatch(
  state: ReducedState,
  { path, op, value }: FoldablePatch,
  kindResolver: PatchFoldOptions["kindResolver"],
  collections: CollectionTexts,
): Refusal | undefined {
  const segments = parsePointer(path);
  if (!segments) return invalid(`invalid JSON Pointer path (must start with "/" or be empty): ${path}`);

  let current: JsonValue | undefined = state;
  for (const segment of segments) {
    // The patch may change an element of this array, and with it the element's text.
    if (Array.isArray(current)) collections.forget(current);
    current = readMember(current, segment);
  }
  const kind = resolveKind(path, current, kindResolver);

  switch (op) {
    case "replace":
      if ((kind === "list" || kind === "collection") && !Array.isArray(value)) {
        return invalid(`${kind} replace requires an array value`);
      }
      if (value === undefined) return invalid("replace requires a value");
      // What was written last stands last in its group: a long state is told from its end.
      if (segments.length > 1) deleteState(state, segments);
      if (!writeState(state, segments, copyOf(value))) return invalid("replace of the whole state requires an object");
      return;

    case "increment": {
      if (current === undefined) return broken("increment lacks a base (no prior value at this path)");
      if (!isFiniteNumber(current)) {
        return invalid("increment requires a finite numeric base (current value is non-numeric)");
      }
      if (!isFiniteNumber(value)) return invalid("increment requires a finite numeric value");
      const sum = current + value;
      if (!isFiniteNumber(sum)) return invalid("increment result is not a finite number (overflow)");
      writeState(state, segments, sum);
      return;
    }

    case "append":
      if (current === undefined) {
        return broken("append lacks a base (no prior array at this path — replace with [] first)");
      }
      if (!Array.isArray(current)) return invalid("append requires an array base (current value is not an array)");
      if (value === undefined) return invalid("append requires a value");
      if (kind === "collection") {
        collections.add(current, copyOf(value));
      } else {
        collections.forget(current);
        current.push(copyOf(value));
      }
      return;

    case "remove":
      if (value === undefined) {
        deleteState(state, segments);
      } else if (kind === "collection" && Array.isArray(current)) {
        collections.remove(current, value);
      } else {
        return invalid(`remove with value requires a collection kind (got ${kind})`);
      }
      return;

    default:
      return invalid(`unknown op: ${op}`);
  }
}

function invalid(message: string): Refusal {
  return { code: "invalid-op", message };
}

function broken(message: string): Refusal {
  return { code: "broken-relative", message };
}

function copyOf(value: JsonValue): JsonValue {
  if (Array.isArray(value)) return value.map(copyOf);
  return isRecord(value) ? cloneReducedState(value) : value;
}

function isFiniteNumber(value: JsonValue | undefined): value is number {
  return typeof value === "number" && Number.isFinite(value);
}
