/*
 * Converts a stored foreshadow ledger of unknown shape into a promise registry. Items are
 * validated one at a time, and those that pass are mapped twice: once to a promise and once to its
 * plant and payoff beats. Both mappings read the same status table, so a payoff beat appears only
 * on a promise marked fulfilled. The assembled registry is parsed once more, which fills the
 * promise defaults.
 */
import { z } from "zod";
import {
  countFromZero,
  ledgerUpdatedBySchema,
  nonEmptyText,
  unitInterval,
  utcDateTime,
} from "../record-rules/field-rules";
import { normalizeMetaTimestamp } from "../record-rules/older-time-stamp";
import { limitedText } from "../text/limited-text";
import { isRecord } from "../text/record";
import {
  type PromiseBeat,
  type PromiseEntry,
  type PromiseRegistry,
  type PromiseStatus,
  promiseRegistrySchema,
} from "./promise-records";

export const foreshadowSourceTypeSchema = z.enum(["manual", "agent", "analysis", "imported"]);
export type ForeshadowSourceType = z.infer<typeof foreshadowSourceTypeSchema>;

export const foreshadowStatusSchema = z.enum(["pending", "planted", "resolved", "partially_resolved", "abandoned"]);
export type ForeshadowStatus = z.infer<typeof foreshadowStatusSchema>;

export const foreshadowCategorySchema = z.enum([
  "identity",
  "mystery",
  "item",
  "relationship",
  "event",
  "ability",
  "prophecy",
  "motif",
  "world_rule",
  "custom",
]);
export type ForeshadowCategory = z.infer<typeof foreshadowCategorySchema>;

const strengthFromOneToTen = z.number().int().min(1).max(10).default(5);
/**
 * Empty strings pass here, so one of them does not cost the whole entry; they are filtered out
 * when the promise is built.
 */
const texts = z.array(z.string()).default([]);
/**
 * The normaliser runs before the check, so "2024-01-02 03:04:05" is validated as
 * "2024-01-02T03:04:05Z".
 */
const storedTime = z.preprocess(normalizeMetaTimestamp, utcDateTime.optional());

/** An entry of the ledger of foreshadowing that older projects kept before there were promises. */
export const foreshadowEntrySchema = z.object({
  id: nonEmptyText,
  title: limitedText(200).min(1),
  content: nonEmptyText,
  hint_text: z.string().optional(),
  resolution_text: z.string().optional(),
  source_type: foreshadowSourceTypeSchema.default("agent"),
  source_memory_id: z.string().optional(),
  source_analysis_id: z.string().optional(),
  plant_ref: z.string().optional(),
  plant_index: countFromZero.optional(),
  /** The scene where it is meant to be resolved; `actual_resolve_ref` is the one where it was. */
  target_resolve_ref: z.string().optional(),
  target_resolve_index: countFromZero.optional(),
  actual_resolve_ref: z.string().optional(),
  actual_resolve_index: countFromZero.optional(),
  status: foreshadowStatusSchema.default("pending"),
  is_long_term: z.boolean().default(false),
  importance: unitInterval.default(0.5),
  strength: strengthFromOneToTen,
  subtlety: strengthFromOneToTen,
  urgency: z.number().int().min(0).max(3).default(0),
  related_asset_ids: texts,
  related_foreshadow_ids: texts,
  tags: texts,
  category: foreshadowCategorySchema.optional(),
  notes: z.string().optional(),
  resolution_notes: z.string().optional(),
  auto_remind: z.boolean().default(true),
  remind_before_units: z.number().int().min(1).max(20).default(5),
  include_in_context: z.boolean().default(true),
  sourceRefs: texts,
  created_at: storedTime,
  updated_at: storedTime,
  planted_at: storedTime,
  resolved_at: storedTime,
});
export type ForeshadowEntry = z.infer<typeof foreshadowEntrySchema>;

/**
 * Five statuses fold into three, and a partly resolved entry counts as fulfilled. beatsOf also
 * reads this table to decide whether an entry gets a payoff, so changing a value here changes
 * beats too.
 */
const PROMISE_STATUS: Record<ForeshadowStatus, PromiseStatus> = {
  pending: "open",
  planted: "open",
  resolved: "fulfilled",
  partially_resolved: "fulfilled",
  abandoned: "abandoned",
};

/** Reads whatever an older project stored. A damaged entry is reported and left out; it never stops the others. */
export function transformForeshadowToPromise(registry: unknown): PromiseRegistry {
  // Anything that is not a record is read as an empty ledger, and items that are not a list yield
  // no entries.
  const { items, version, updatedBy } = isRecord(registry) ? registry : {};
  const entries = Array.isArray(items) ? items.flatMap(readEntry) : [];
  // This parse throws on failure, unlike the one for single entries, so the helpers must build
  // only what the promise schemas accept. An unusable version becomes 0 and an unusable updatedBy
  // becomes "agent".
  return promiseRegistrySchema.parse({
    promises: entries.map(promiseOf),
    beats: entries.flatMap(beatsOf),
    version: countFromZero.catch(0).parse(version),
    updatedBy: ledgerUpdatedBySchema.catch("agent").parse(updatedBy),
  });
}

/**
 * Returns a list of one or none, so that flatMap drops a failed item without leaving a gap. Nulls
 * are removed at the top level only: a null inside a list still fails the entry.
 */
function readEntry(item: unknown): ForeshadowEntry[] {
  // A key without a value in the project's file reads as null.
  const given = isRecord(item) ? Object.fromEntries(Object.entries(item).filter(([, value]) => value !== null)) : item;
  const read = foreshadowEntrySchema.safeParse(given);
  if (read.success) return [read.data];
  console.warn(
    "[transformForeshadowToPromise] 跳过损坏的 foreshadow 条目（schema 校验失败，零删好条目）:",
    read.error.issues,
  );
  return [];
}

/**
 * The old category survives as a tag, "prophecy" becoming "fs:prophecy", because the category
 * itself is fixed. The source type matters later: resolvePromiseFulfillment keeps the stored
 * status of a migrated promise that has no payoff beat. Strength, subtlety, urgency and the
 * reminder settings are not carried over.
 */
function promiseOf(entry: ForeshadowEntry): PromiseEntry {
  const tags = filled(entry.tags);
  return {
    id: entry.id,
    title: entry.title,
    summary: entry.content,
    status: PROMISE_STATUS[entry.status],
    importance: entry.importance,
    category: "setup_payoff",
    tags: entry.category ? [...tags, `fs:${entry.category}`] : tags,
    source_type: "migrated_foreshadow",
    related_asset_ids: filled(entry.related_asset_ids),
    related_promise_ids: filled(entry.related_foreshadow_ids),
    notes: notesOf(entry),
    autoFulfill: true,
    sourceRefs: filled(entry.sourceRefs),
    created_at: entry.created_at,
    updated_at: entry.updated_at,
  };
}

/** An empty text in a list says nothing, and a promise refuses it. */
function filled(texts: readonly string[]): string[] {
  return texts.filter((text) => text !== "");
}

function notesOf({ notes, hint_text, resolution_text, resolution_notes }: ForeshadowEntry): string | undefined {
  // The labels keep the origin of each text visible once they are joined. An empty text is falsy,
  // so it gets no label.
  const parts = [
    notes,
    hint_text && `[暗示] ${hint_text}`,
    resolution_text && `[兑现文本] ${resolution_text}`,
    resolution_notes && `[兑现备注] ${resolution_notes}`,
  ];
  // With nothing to join the result is undefined, so the promise has no notes instead of an empty
  // text.
  return parts.filter(Boolean).join("\n") || undefined;
}

function beatsOf(entry: ForeshadowEntry): PromiseBeat[] {
  // The id holds the entry and the scene but not the kind, as in "f1::s1". A plant and a payoff in
  // one scene would therefore share an id.
  const beatAt = (sceneRef: string, kind: PromiseBeat["kind"], created_at?: string): PromiseBeat => ({
    id: `${entry.id}::${sceneRef}`,
    promiseId: entry.id,
    sceneRef,
    kind,
    created_at,
  });
  const plantRef = entry.plant_ref;
  // The target scene stands in only when the actual one is absent. An empty actual reference is
  // kept by ?? and then yields no payoff.
  const payoffRef =
    PROMISE_STATUS[entry.status] === "fulfilled" ? (entry.actual_resolve_ref ?? entry.target_resolve_ref) : undefined;

  const beats: PromiseBeat[] = [];
  // Planted and paid off in one scene, the payoff alone remains.
  if (plantRef && plantRef !== payoffRef) beats.push(beatAt(plantRef, "plant", entry.planted_at));
  // Without a resolution time the payoff takes the planting time, and with neither it has no time.
  if (payoffRef) beats.push(beatAt(payoffRef, "payoff", entry.resolved_at ?? entry.planted_at));
  return beats;
}
