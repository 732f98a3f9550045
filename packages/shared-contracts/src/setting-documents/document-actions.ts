/*
 * Edits a markdown setting document through a list of actions proposed by an agent. The schemas
 * fix the shape of actions and requests; applySettingMdActions then carries the text from one
 * action to the next, and each one builds the document, rewrites its front matter or changes a
 * span found by its quote. The first action that cannot be done ends the run with a reason the
 * agent can act on, and the edits before it are not returned. Nothing here touches the disk: the
 * caller receives the new text.
 */
import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { withoutByteOrderMark } from "../text/byte-order-mark";
import { characterBoundary } from "../text/character-boundary";
import { locateSelection, replaceRange, type SelectionLocation, type TextRange } from "./passage-location";
import { renderSettingMdDoc, updateFrontmatter } from "./setting-front-matter";

/** A span of a setting document, named by its exact text and, where that stands in several places, by what is around it. */
export const settingMdAnchorSchema = z.object({
  quote: nonEmptyText,
  prefix: z.string().optional(),
  suffix: z.string().optional(),
});
export type SettingMdAnchor = z.infer<typeof settingMdAnchorSchema>;

/**
 * Shared by create_file and update_meta, so both accept the same metadata under the same rules.
 */
const metaFields = {
  type: nonEmptyText.optional(),
  tags: z.array(nonEmptyText).optional(),
  linked_entities: z.array(nonEmptyText).optional(),
};

/**
 * The op picks the one shape that is checked. A replacement may be empty, an insertion may not.
 * The check on update_meta uses ?? so that an empty list counts as given: only when all three
 * fields are absent is it refused, and the issue is put on op.
 */
export const settingMdActionSchema = z.discriminatedUnion("op", [
  z.object({ op: z.literal("create_file"), title: nonEmptyText, content: z.string(), ...metaFields }),
  z.object({ op: z.literal("replace_span"), anchor: settingMdAnchorSchema, replacement: z.string() }),
  z.object({ op: z.literal("insert_after"), anchor: settingMdAnchorSchema, insertion: nonEmptyText }),
  z.object({ op: z.literal("remove_span"), anchor: settingMdAnchorSchema }),
  z
    .object({ op: z.literal("update_meta"), ...metaFields })
    .refine(({ type, tags, linked_entities }) => type ?? tags ?? linked_entities, {
      path: ["op"],
      message: "update_meta: provide at least one of type / tags / linked_entities",
    }),
]);
export type SettingMdAction = z.infer<typeof settingMdActionSchema>;
type ActionOf<Op extends SettingMdAction["op"]> = Extract<SettingMdAction, { op: Op }>;
/**
 * The actions that need an anchor. The switch in editSpan has one case for each and no default, so
 * another op added here needs a case there.
 */
type SpanAction = ActionOf<"replace_span" | "insert_after" | "remove_span">;

/**
 * A request may leave settingId out, while accepting the actions requires it along with the
 * project path.
 */
export const settingMdUpdateRequestSchema = z.object({
  settingId: nonEmptyText.optional(),
  actions: z.array(settingMdActionSchema).min(1),
  autoApply: z.boolean().optional(),
});
export type SettingMdUpdateRequest = z.infer<typeof settingMdUpdateRequestSchema>;

export const acceptSettingMdInputSchema = z.object({
  projectPath: nonEmptyText,
  settingId: nonEmptyText,
  actions: z.array(settingMdActionSchema).min(1),
});
export type AcceptSettingMdInput = z.infer<typeof acceptSettingMdInputSchema>;

/** The document as it lies on disk now has taken the actions, or `reason` tells why it could not. */
export type AcceptedSettingMd =
  | { ok: true; settingId: string; filePath: string; appliedCount: number; indexed: boolean }
  | { ok: false; reason: string };

/**
 * A failure carries no content, so a half-edited text cannot be taken for a result. failedIndex
 * counts from zero.
 */
export type SettingMdApplyResult =
  | { ok: true; content: string; appliedCount: number }
  | { ok: false; reason: string; failedIndex: number; action: SettingMdAction };

/** The document after one action, or why the agent that proposed it has to correct it. */
type Outcome = { content: string } | { reason: string };

/** Applies all actions or none, each to what the one before it left. An absent document is one that has no file yet. */
export function applySettingMdActions(
  currentContent: string | undefined,
  actions: readonly SettingMdAction[],
  options: { settingId?: string } = {},
): SettingMdApplyResult {
  // Undefined survives this step and goes on meaning that there is no document.
  let content = normalizeSettingMdContent(currentContent);
  for (const [index, action] of actions.entries()) {
    const outcome = applyAction(content, action, options.settingId);
    if ("reason" in outcome) return { ok: false, reason: outcome.reason, failedIndex: index, action };
    // An action can bring in carriage returns of its own. Without this step, a later quote such as
    // "## A\n\nB" would miss a section inserted as "## A\r\n\r\nB".
    content = normalizeSettingMdContent(outcome.content);
  }
  // Content is still undefined only if the list was empty and there was no document.
  return { ok: true, content: content ?? "", appliedCount: actions.length };
}

/** The one form in which documents are quoted, compared and stored: no byte order mark, line feeds only. */
export function normalizeSettingMdContent(content: string): string;
export function normalizeSettingMdContent(content: string | undefined): string | undefined;
export function normalizeSettingMdContent(content: string | undefined): string | undefined {
  // Undefined and empty text are returned as they are, which is what the overloads promise: a
  // string in gives a string out.
  return content && withoutByteOrderMark(content).replaceAll("\r\n", "\n");
}

function applyAction(content: string | undefined, action: SettingMdAction, settingId: string | undefined): Outcome {
  // This must come before the check for a missing document, since creating is the one action that
  // needs it to be missing.
  if (action.op === "create_file") return createDocument(content, action, settingId);
  if (content === undefined) return { reason: requireExistingDoc(action.op) };
  if (action.op === "update_meta") return { content: updateFrontmatter(content, action) };

  // Offsets hold only for this very content, so each span is located anew when its action's turn
  // comes.
  const location = locateSpan(content, action.anchor);
  if (location.status !== "unique") return { reason: describeLocateFailure(action.anchor, location.status) };
  return { content: editSpan(content, location, action) };
}

function createDocument(
  existing: string | undefined,
  { title, content, type, tags, linked_entities }: ActionOf<"create_file">,
  settingId: string | undefined,
): Outcome {
  // Blank text counts as no document, so an empty file can be filled, but existing prose is never
  // overwritten.
  if (existing?.trim()) {
    return {
      reason:
        "create_file requires the doc to NOT exist yet (it already does) — edit the existing doc with replace_span / insert_after / remove_span / update_meta instead",
    };
  }
  const prose = normalizeSettingMdContent(content);
  // A heading ends at the line break, so breaks in the title become spaces: "A\nB" gives "# A B".
  // Prose with a title of its own keeps it, and the title field is then not used.
  const body = hasTitleHeading(prose) ? prose : `# ${title.replace(/\r\n?|\n/g, " ").trim()}\n\n${prose}`;
  return { content: renderSettingMdDoc({ id: settingId, type, tags, linked_entities, source: "agent" }, body) };
}

function hasTitleHeading(markdown: string): boolean {
  // Any line may hold the title. White space must follow the first #, so "## A" does not count,
  // and text must follow on the same line.
  return /^#[^\S\n]+\S/m.test(markdown);
}

function editSpan(content: string, span: TextRange, action: SpanAction): string {
  switch (action.op) {
    case "replace_span":
      return replaceRange(content, span, action.replacement);
    case "insert_after":
      return insertAfter(content, span.to, action.insertion);
    case "remove_span":
      return replaceRange(content, span, "");
  }
}

/** A new section comes behind the whole one that was quoted: between a heading and its text, it would take the text over. */
function insertAfter(content: string, place: number, insertion: string): string {
  // Leading blank lines are trimmed for this test only, so a section is recognised even if the
  // insertion begins with line feeds.
  const [section] = headingsIn(insertion.trimStart());
  // Text that does not begin with a heading goes in exactly at the place, with its white space
  // untouched.
  if (section?.at !== 0) return replaceRange(content, { from: place, to: place }, insertion);
  // Deeper headings belong to the section that was quoted and are passed over. For a new "##"
  // behind "## A", a following "### B" is skipped and the next "##" or "#" is where it goes.
  const next = headingsIn(content).find(({ at, level }) => at >= place && level <= section.level);
  // Without such a heading, slicing to undefined takes the whole text and nothing is left behind.
  const [before, behind] = [content.slice(0, next?.at), next ? content.slice(next.at) : ""];
  // One blank line separates the new section on either side, whatever white space was there. At
  // the end of the document it closes with a single line feed.
  return `${before.trimEnd()}\n\n${insertion.trim()}\n${behind && `\n${behind}`}`;
}

/** Those in code are text. */
function headingsIn(markdown: string): { at: number; level: number }[] {
  const headings: { at: number; level: number }[] = [];
  let isCode = false;
  // Matches either a code fence, indented by up to three spaces, or the hashes of a heading. The
  // text after the hashes is only looked at, not taken, so the length of the mark is the level:
  // "###" gives 3.
  for (const { 0: mark, index } of markdown.matchAll(/^(?: {0,3}(?:```|~~~)|#{1,6}(?=[^\S\n]+\S))/gm)) {
    // A fence may begin with spaces, so the test asks for the hash instead. Each fence line
    // switches between code and text.
    if (!mark.startsWith("#")) isCode = !isCode;
    else if (!isCode) headings.push({ at: index, level: mark.length });
  }
  return headings;
}

/**
 * Every offset is equally far from infinity, so this hint prefers no match, whereas 0 would favour
 * the earliest.
 */
const NOWHERE = { from: Number.POSITIVE_INFINITY, to: Number.POSITIVE_INFINITY };

/** The quote of a model has no known position. Were it taken for the start, the first of two equal headings would win. */
export function locateSpan(
  content: string,
  { quote, prefix = "", suffix = "" }: SettingMdAnchor,
): Exclude<SelectionLocation, { status: "ambiguous" }> | { status: "ambiguous" } {
  const location = locateSelection(content, { quote, prefix, suffix, rangeHint: NOWHERE });
  // Only the status of an ambiguous result is passed on, as no caller may pick one of the matches.
  return location.status === "ambiguous" ? { status: location.status } : location;
}

/**
 * Each reason says how to correct the anchor, because the agent that reads it has to propose the
 * action again.
 */
export function describeLocateFailure(anchor: SettingMdAnchor, status: "ambiguous" | "not-found"): string {
  const span = `span anchor "${quotePreview(anchor.quote)}"`;
  return status === "ambiguous"
    ? `${span} matches multiple places (ambiguous) — provide prefix/suffix context or pick a more unique quote (prefer a heading line)`
    : `${span} not found in the doc (no fuzzy fallback — quote the exact current text, or anchor a heading line)`;
}

export function quotePreview(quote: string): string {
  // White space is collapsed before measuring, so a quote over several lines fits into a one-line
  // message.
  const preview = quote.replace(/\s+/g, " ").trim();
  // The limit counts UTF-16 units, and the boundary keeps the cut from splitting a character made
  // of two. The ellipsis comes on top of the 30.
  return preview.length > 30 ? `${preview.slice(0, characterBoundary(preview, 30))}…` : preview;
}

export function requireExistingDoc(op: SettingMdAction["op"]): string {
  return `${op} requires an existing doc (settings/<settingId>.md not found) — create it with create_file first, or check settingId`;
}
