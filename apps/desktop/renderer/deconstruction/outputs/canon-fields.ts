/*
 * Turns stored canon entries into what a card can show. `byDomain` groups and sorts them;
 * `canonEntryFields` picks a reader by domain, and each reader returns a list of fields in display
 * order. Payloads are untyped, so values are checked where they are read, and an unusable one
 * becomes an empty list that vanishes when the lists are spread together. Texts come back
 * translated, ready to draw.
 */
import { type DeconCanonEntry, groupByKey, isRecord, spreadEvenly, trimmed } from "@tessary/shared-contracts";
import type { Lookup } from "../../locales/translate";
import { type ChapterLabels, deconChapterUnitLabel, deconUnitLabelText } from "../pass-labels";

/** The entries of each domain, the most frequent first; the domains in the order of their first entries. */
export function byDomain(canon: readonly DeconCanonEntry[]): { domain: string; entries: DeconCanonEntry[] }[] {
  const domains = groupByKey(canon, ({ domain }) => domain);
  // The sort is stable and works on a copy: entries of equal frequency keep their stored order,
  // and `canon` is not changed.
  return [...domains].map(([domain, entries]) => ({
    domain,
    entries: entries.toSorted((a, b) => frequencyOf(b.payload) - frequencyOf(a.payload)),
  }));
}

/** In how many chapters a person occurs, or on how many passages a relationship rests. Others are not counted. */
function frequencyOf({ mentions, pair }: Payload): number {
  const evidence = isRecord(pair) && isRecord(pair.evidence) ? pair.evidence : {};
  // A `mentions` record takes precedence even when its total is unusable; the entry then counts as
  // 0 and sinks to the end.
  const count = isRecord(mentions) ? mentions.total : evidence.edgeCount;
  return typeof count === "number" ? count : 0;
}

/** How a character is told, in the order in which it is read. */
export const CANON_TEXT_FIELDS = [
  "identity",
  "speechPattern",
  "abilities",
  "arc",
  "coreTrauma",
  "pillars",
  "voiceAnchors",
  "antiVoice",
  "neverDo",
] as const;

/**
 * Caps how many events are picked, and is also what `notShown` is reckoned from.
 */
const EVENTS_SHOWN = 20;

export interface CanonListItem {
  text: string;
  /** A word on how firm it is. */
  badge?: string;
  note?: string;
}

/**
 * The shapes have no tag. Readers tell them apart by the key they hold, `remark`, `text` or
 * `items`, so a new shape needs a key of its own.
 */
export type CanonField =
  | { label: string; text: string }
  | { label: string; items: CanonListItem[]; notShown: number }
  /** A remark on the whole entry. */
  | { remark: string };

/** What an entry says, by its domain. What is missing or of a strange shape is left out. */
export function canonEntryFields(
  domain: string,
  payload: Payload,
  chapterLabels: ChapterLabels,
  t: Lookup,
): CanonField[] {
  // Takes the first value that holds text, so the order of the arguments is the order of
  // preference: for a rule with the statement " " and the summary "夜禁", the second is shown.
  const field = (key: string, ...values: unknown[]): CanonField[] => {
    const text = values.map(textOf).find((value) => value !== undefined);
    return text === undefined ? [] : [{ label: t(`decon.canonCard.${key}`), text }];
  };
  switch (domain) {
    case "world":
      return field("summary", payload.summary);
    case "rule":
      return field("statement", payload.statement, payload.summary);
    case "tone":
      return field("baseline", payload.baseline, payload.summary);
    case "relationship":
      return relationshipFields(payload, field, t);
    case "timeline":
      return timelineFields(payload, field, chapterLabels, t);
    case "character":
      return characterFields(payload, field, t);
    // A domain without a reader gets no fields, and its card still shows name and source.
    default:
      return [];
  }
}

type Payload = Readonly<Record<string, unknown>>;
type FieldOf = (key: string, ...values: unknown[]) => CanonField[];

/**
 * Blank text becomes undefined, so the callers treat it like a missing value.
 */
const textOf = (value: unknown): string | undefined => trimmed(value) || undefined;

function relationshipFields({ pair }: Payload, field: FieldOf, t: Lookup): CanonField[] {
  if (!isRecord(pair)) return [];
  const [from, to, kind] = [pair.from, pair.to, pair.kind].map(textOf);
  // Both ends are needed; evidence for a pair that cannot be named would tell nothing.
  if (!from || !to) return [];
  // `Number.isFinite` does not convert, so a count stored as the string "3" is left out.
  const { edgeCount } = isRecord(pair.evidence) ? pair.evidence : {};
  return [
    ...field("pair", `${from} → ${to}${kind ? `${t("common.dot")}${kind}` : ""}`),
    ...(Number.isFinite(edgeCount)
      ? field("edgeCount", t("decon.canonCard.edgeCountValue", { count: Number(edgeCount) }))
      : []),
  ];
}

/**
 * Keyed by `unknown`, so a stored value can be looked up unchecked; a strange one finds no key and
 * gets no row.
 */
const CONSISTENCY_KEYS = new Map<unknown, string>([
  ["exact", "decon.canonCard.consistencyExact"],
  ["intentional_loose", "decon.canonCard.consistencyLoose"],
  ["conflict", "decon.canonCard.consistencyConflict"],
]);

function timelineFields(
  { consistency, conflictNote, events }: Payload,
  field: FieldOf,
  chapterLabels: ChapterLabels,
  t: Lookup,
): CanonField[] {
  const consistencyKey = CONSISTENCY_KEYS.get(consistency);
  return [
    ...(consistencyKey ? field("consistency", t(consistencyKey)) : []),
    ...field("conflictNote", conflictNote),
    ...(Array.isArray(events) && events.length > 0 ? [eventList(events, chapterLabels, t)] : []),
  ];
}

/** A few that stand for the whole book. Those of older jobs do not say what happens. */
function eventList(events: readonly unknown[], chapterLabels: ChapterLabels, t: Lookup): CanonField {
  // Events are picked first and checked afterwards. An unusable one is not replaced, so fewer than
  // twenty may appear.
  const items = spreadEvenly(events, EVENTS_SHOWN).flatMap((event) => {
    if (!isRecord(event) || !Number.isFinite(event.chapterIndex)) return [];
    const chapter = deconUnitLabelText(deconChapterUnitLabel(Number(event.chapterIndex), chapterLabels), t);
    const time = textOf(event.storyTimeLabel) ?? t("decon.canonCard.eventUndated");
    // A missing `what` is filtered out before joining, which avoids a dangling dot at the end.
    return [{ text: [chapter, time, textOf(event.what)].filter(Boolean).join(t("common.dot")) }];
  });
  // The label counts all stored events. With 200 of them `notShown` is 180, with 12 it is 0.
  return {
    label: t("decon.canonCard.events", { count: events.length }),
    items,
    notShown: Math.max(0, events.length - EVENTS_SHOWN),
  };
}

const MUTABILITY_KEYS = new Map<unknown, string>([
  ["immutable", "decon.canonCard.traitImmutable"],
  ["evolvable", "decon.canonCard.traitEvolvable"],
]);

function characterFields(payload: Payload, field: FieldOf, t: Lookup): CanonField[] {
  // The portrait replaces the entry as a whole for text fields and traits: what it lacks is not
  // filled in from the entry.
  const portrait = isRecord(payload.portrait) ? payload.portrait : payload;
  const traits = (Array.isArray(portrait.traits) ? portrait.traits : []).flatMap((trait): CanonListItem[] => {
    const name = isRecord(trait) && textOf(trait.name);
    if (!name) return [];
    const mutabilityKey = MUTABILITY_KEYS.get(trait.mutability);
    // A trait of unknown mutability stays in the list, without a badge.
    return [{ text: name, badge: mutabilityKey && t(mutabilityKey), note: textOf(trait.note) }];
  });
  const aliases = (Array.isArray(payload.aliases) ? payload.aliases : []).map(textOf).filter(Boolean);
  // A missing total becomes NaN here, and the check below drops it along with zero.
  const total = isRecord(payload.mentions) ? Number(payload.mentions.total) : 0;
  // The order of these lines is the order on the card. With no aliases the join gives "", which
  // `field` leaves out.
  return [
    ...CANON_TEXT_FIELDS.flatMap((key) => field(key, portrait[key])),
    ...(traits.length > 0 ? [{ label: t("decon.canonCard.traits"), items: traits, notShown: 0 }] : []),
    ...field("aliases", aliases.join("、")),
    ...(Number.isFinite(total) && total > 0 ? field("mentions", String(total)) : []),
    ...(payload.portraitDegraded === true ? [{ remark: t("decon.canonCard.portraitDegraded") }] : []),
  ];
}
