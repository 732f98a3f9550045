/*
 * Moves what older documents kept in former fields into the present ones, working on the parsed
 * record itself. Where the new field is already filled, it wins over its old counterpart. The
 * steps run in a fixed order: an outline of acts first becomes outline_v2, which the later outline
 * step then goes over like a stored one. Values of an unexpected type are mostly left for the
 * later check, and the answer counts foreshadowing entries alone.
 */
import { isRecord, isWrittenText, transformForeshadowToPromise } from "@tessary/shared-contracts";

type Fields = Record<string, unknown>;

/**
 * Brings a stored document of any earlier version into today's shape, in place. Keys that only older versions knew are
 * read here and then left for the check to drop. Answers what could not be carried over, as the author reads it.
 */
export function upgradeOldShapes(document: Fields): string | undefined {
  // Without a meta record the texts meant for it are not copied, but the other steps still run.
  const meta = isRecord(document.meta) ? document.meta : undefined;
  if (isRecord(document.outline) && isAbsent(document.outline_v2)) replaceOutline(document, document.outline, meta);
  for (const chapter of recordsIn(document.novel, "chapters")) giveSection(chapter);
  replaceCharacters(document);
  if (isRecord(document.outline_v2)) upgradeOutline(document.outline_v2, meta);
  if (isRecord(document.scene_graph)) upgradeSceneGraph(document.scene_graph);
  return replaceForeshadowing(document);
}

/** The outline of acts became a plan of phases; what the acts told lives on in the synopsis and the turning points. */
function replaceOutline(document: Fields, outline: Fields, meta: Fields | undefined): void {
  const acts = recordsIn(outline, "acts");
  const summaries = acts.map(({ title, summary }) => joined([title, summary], "：")).filter(Boolean);
  // The outline's own synopsis goes before the one put together from the acts, and fillEmpty keeps
  // whatever meta already has. The spread makes a copy, so the old outline stays unchanged.
  fillEmpty(meta, { ...outline, synopsis: outline.synopsis || summaries.join("\n") }, META_TEXTS_OF_OUTLINE);
  document.outline_v2 = {
    central_conflict: outline.central_conflict ?? undefined,
    ending_direction: outline.ending_direction ?? undefined,
    major_turning_points: acts
      .map((act) => act.turning_point || act.title)
      .filter(isWrittenText)
      .map(asTurningPoint),
    constraints: [],
  };
}

/** A chapter used to name its one file itself. */
function giveSection(chapter: Fields): void {
  const { id, content_file, word_count, sections } = chapter;
  // An empty list of sections counts as none and is replaced.
  if (!content_file || (Array.isArray(sections) && sections.length > 0)) return;
  chapter.sections = [{ id: `${id}_s1`, sort_order: 0, content_file, word_count }];
}

function replaceCharacters(document: Fields): void {
  const { assets } = document;
  if (!isRecord(assets) || !Array.isArray(assets.characters)) return;
  for (const [place, character] of assets.characters.entries()) {
    // Runs before the cards are made, so that a card and its character share one id. The place
    // counts all entries, also those that are no records: the second one without an id becomes
    // imported_char_1.
    if (isRecord(character)) character.id ||= `imported_char_${place}`;
  }
  if (!isAbsent(document.asset_cards)) return;
  document.asset_cards = assets.characters.filter(isRecord).map(({ id, name, appearance, personality }) => {
    return {
      id,
      type: "character",
      name,
      summary: joined([appearance, personality], "；") || undefined,
      tags: [],
      relationships: [],
      sourceRefs: [],
      status: "active",
      locked: false,
    };
  });
}

const META_TEXTS_OF_OUTLINE = ["logline", "synopsis", "theme", "genre"];

function upgradeOutline(outline: Fields, meta: Fields | undefined): void {
  fillEmpty(meta, outline, META_TEXTS_OF_OUTLINE);
  // Gives the old values their new names, because fillEmpty copies between equal keys.
  const { growth_curve: arc_design_notes, pacing_curve_text: pacing_design_notes } = outline;
  fillEmpty(outline, { arc_design_notes, pacing_design_notes }, ["arc_design_notes", "pacing_design_notes"]);
  const points = outline.major_turning_points;
  if (!Array.isArray(points)) return;
  // Blank texts go and other texts become records. Whatever is no text passes through, including
  // the points that replaceOutline has just made.
  outline.major_turning_points = points
    .filter((point) => typeof point !== "string" || point.trim() !== "")
    .map((point) => (typeof point === "string" ? asTurningPoint(point) : point));
}

function upgradeSceneGraph(graph: Fields): void {
  for (const line of recordsIn(graph, "lines")) {
    if (typeof line.visibility === "string") line.visibility = { status: "open" };
  }
  if (!Array.isArray(graph.edges)) return;
  // Entries that are no records stay for the check to judge; a record of another type, such as
  // TEMPORAL, is dropped without a report.
  graph.edges = graph.edges.filter((edge) => !isRecord(edge) || edge.type === "CAUSAL" || edge.type === "SUSPENSE");
}

function replaceForeshadowing(document: Fields): string | undefined {
  const { foreshadow_registry: registry, promise_registry: promises } = document;
  // Even an empty promise registry counts as present and keeps the old one from being carried
  // over.
  if (isAbsent(registry) || !isAbsent(promises)) return undefined;
  const migrated = transformForeshadowToPromise(registry);
  document.promise_registry = migrated;
  const items = isRecord(registry) ? (registry.items ?? []) : registry;
  // Entries that went in minus promises that came out: 2 items and 1 promise give 1. A registry
  // without items counts 0, one whose items are no list counts 1.
  const damaged = (Array.isArray(items) ? items.length : 1) - migrated.promises.length;
  return damaged === 0 ? undefined : `旧伏笔表中有 ${damaged} 条记录已损坏，未能转入新的伏笔表`;
}

function asTurningPoint(label: unknown): Fields {
  return { type: "core-anchor", label };
}

function recordsIn(holder: unknown, key: string): Fields[] {
  const list = isRecord(holder) ? holder[key] : undefined;
  // The list is new but its records are the document's own, so a change to one of them reaches the
  // document.
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

/** Copies texts to where nothing has been written yet. */
function fillEmpty(target: Fields | undefined, source: Fields, keys: readonly string[]): void {
  if (!target) return;
  for (const key of keys) {
    const text = source[key];
    if (!target[key] && typeof text === "string" && text !== "") target[key] = text;
  }
}

function joined(parts: readonly unknown[], separator: string): string {
  // Empty parts bring no separator: "" and "冷" give "冷".
  return parts.filter((part) => typeof part === "string" && part !== "").join(separator);
}

function isAbsent(value: unknown): value is null | undefined {
  return value === undefined || value === null;
}
