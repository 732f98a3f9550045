/*
 * Checks which references, pass ids and unit ids count as valid, and what the record schemas keep,
 * fill in or refuse. The id tests filter a list of samples and compare what remains, so a wrong
 * acceptance shows as well as a wrong refusal. The schema tests change one part of a valid record,
 * which ties a refusal to that part. The tests share one material id and one span, and none alters
 * them.
 */
import { describe, expect, test } from "vitest";
import { deconEntityAuditSchema } from "./book-facts";
import { deconCanonEntrySchema } from "./canon";
import { deconChapterLabelsSchema } from "./chapter-labels";
import { DECON_PRODUCT_UNIT_PATTERN, DECON_REPORT_UNIT_PATTERN } from "./job-rows";
import { deconBudgetSchema } from "./jobs";
import { deconMaterialRef, parseDeconMaterialRef } from "./material-reference";
import { deconPassSchema, isIllegalDeconAllUnitPass } from "./passes";
import { deconStylePayloadSchema } from "./style-payload";

const materialId = "mat-0123456789ab";
const span = { chapterIndex: 3, charStart: 10, charEnd: 16, paraStart: 2, paraEnd: 3 };

describe("a material reference", () => {
  test.each([
    { scope: "global" as const, projectId: null, materialId },
    { scope: "project" as const, projectId: "00042", materialId },
  ])("reads back as $scope", (material) => {
    expect(parseDeconMaterialRef(deconMaterialRef(material))).toEqual(material);
  });

  // Near misses: no scope, project numbers of four and six digits instead of five, capitals, an id
  // one character short, and a trailing line break that must not be trimmed away.
  test.each([
    "",
    materialId,
    `project:0042:${materialId}`,
    `project:000042:${materialId}`,
    `global:${materialId.toUpperCase()}`,
    `global:${materialId.slice(0, -1)}`,
    `global:${materialId}\n`,
  ])("%j is none", (text) => {
    expect(parseDeconMaterialRef(text)).toBeNull();
  });
});

test("the passes that never take the whole book at once", () => {
  const passes = ["p1a", "p1b", "p2", "P2", "p3b", "p4:huoke", "p4:style", "p5:book_reading", "p5:chapter_review"];
  // "P2" is absent because the check heeds case, while "p4:style" and "p5:book_reading" may take
  // the whole book although their sister passes may not.
  expect(passes.filter(isIllegalDeconAllUnitPass)).toEqual(["p1b", "p2", "p3b", "p4:huoke", "p5:chapter_review"]);
});

test("ids of passes and units", () => {
  const passes = ["p1a", "p6", "p4:huoke", "p5:book_reading", "p4:", "p4", "p7", "P1A"];
  // The valid samples come first, so the slice is the expected list. A bare "p4" fails for want of
  // a dimension.
  expect(passes.filter((pass) => deconPassSchema.safeParse(pass).success)).toEqual(passes.slice(0, 4));

  const units = ["all", "arcs", "stats", "12", "ch:12", "arc:0", "scene:3", "ch:", "ch:x", "all:1"];
  // A pattern with the global flag would remember its position between these calls and skip
  // matches.
  expect(units.filter((unit) => DECON_PRODUCT_UNIT_PATTERN.test(unit))).toEqual(units.slice(0, 6));
  expect(units.filter((unit) => DECON_REPORT_UNIT_PATTERN.test(unit))).toEqual(["all", "ch:12", "scene:3"]);
});

test("a cap is positive or absent", () => {
  // A missing `perPass` is filled in as an empty object.
  expect(deconBudgetSchema.parse({ totalTokens: null })).toEqual({ totalTokens: null, perPass: {} });
  expect(deconBudgetSchema.safeParse({ totalTokens: 0 }).success).toBe(false);
  expect(deconBudgetSchema.safeParse({ totalTokens: null, perPass: { p4: 0 } }).success).toBe(false);
});

test("what a domain or an audit adds of its own is kept", () => {
  const entry = {
    jobId: "decon-0123456789ab",
    domain: "timeline",
    name: "时间线",
    payload: { evidence: "inferred", consistency: "conflict", events: [{ what: "入宗" }] },
    anchors: [span],
    provenance: { source: "decon", materialId, bookTitle: null, edition: "初版" },
  };
  // Equality fails if parsing strips keys that the schema does not name, here `consistency`,
  // `events` and `edition`.
  expect(deconCanonEntrySchema.parse(entry)).toEqual(entry);
  expect(deconCanonEntrySchema.safeParse({ ...entry, anchors: [] }).success).toBe(false);
  expect(deconCanonEntrySchema.safeParse({ ...entry, payload: { consistency: "exact" } }).success).toBe(false);

  const audit = { typeVotes: { person: 2 }, reviewedBy: "author" };
  expect(deconEntityAuditSchema.parse(audit)).toEqual(audit);
});

test("hooks have a rest category, emotional beats have none", () => {
  const labels = {
    hooks: [{ type: "other", span }],
    transitions: [],
    emotionalBeats: [],
    plotPhase: null,
    highlightSpans: [],
    expositionSpans: [],
    arcBoundary: null,
  };
  expect(deconChapterLabelsSchema.parse(labels)).toEqual(labels);
  const unknownBeat = { ...labels, emotionalBeats: [{ beat: "other", span }] };
  expect(deconChapterLabelsSchema.safeParse(unknownBeat).success).toBe(false);
});

test("a style payload may lack what the model writes, never what code writes", () => {
  const sections = { stats: "句长 18", excerpt: "他忽然笑了。", appendix: "出处" };
  // The spread is shallow: a change that passes `sections` replaces them all, which is how the
  // next case loses its appendix.
  const read = (change: object) =>
    deconStylePayloadSchema.safeParse({ sections, excerptAnchors: [span], bookTitle: null, materialId, ...change });
  expect(read({}).data?.sections).toEqual(sections);
  // Compares the message word for word, so rewording it in the schema breaks this test.
  expect(read({ sections: { stats: "句长 18", excerpt: "他忽然笑了。" } }).error?.issues[0]?.message).toBe(
    "纯代码三节（stats/excerpt/appendix）必出——确定性产物不缺省",
  );
  expect(read({ sections: { ...sections, summary: "摘要" } }).success).toBe(false);
  expect(read({ excerptAnchors: [] }).success).toBe(false);
});
