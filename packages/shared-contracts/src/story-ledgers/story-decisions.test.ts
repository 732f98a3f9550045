/*
 * Checks how a batch of register, supersede and drop actions changes the record of story
 * decisions, and which decisions a query returns for an episode. Actions pass through the request
 * schema first, so its defaults and the fields it strips take part in the results. A batch yields
 * either the next record with its warnings or a single error, and force reaches it as an option
 * beside the actions. The refusal messages are compared word for word, so rewording one breaks its
 * row.
 */
import { describe, expect, test } from "vitest";
import { applyDecisionActions } from "./apply-decision-actions";
import { collectRelevantDecisions } from "./decision-queries";
import { type StoryDecision, storyDecisionSchema, storyDecisionsUpdateRequestSchema } from "./story-decisions";

const nowISO = "2026-03-02T08:00:00.000Z";
const words = { summary: "林晚不回师门", reason: "她的弧要靠自己走完", risk: "师门线要提前收" };

/**
 * Without a source the schema fills in "accept_as_truth", so a decision built here is unprotected
 * unless the test says "user". Fields come last and may override the creation time.
 */
function decision(fields: Partial<StoryDecision> & { id: string }): StoryDecision {
  return storyDecisionSchema.parse({ ...words, createdAt: "2026-01-01T00:00:00.000Z", ...fields });
}

/** Runs the actions as a tool call would send them. */
function apply(stored: StoryDecision[], actions: object[], force?: boolean) {
  const request = storyDecisionsUpdateRequestSchema.parse({ actions });
  return applyDecisionActions(stored, request.actions, { nowISO, force });
}

describe("registering", () => {
  test("a new decision is stamped by the record and belongs to the workbench", () => {
    // The draft schema has no creation time, so the one sent along is stripped and the record puts
    // its own clock there.
    const result = apply(
      [],
      [{ op: "register", decision: { id: "d1", ...words, status: "decided", createdAt: "早先" } }],
    );
    expect(result).toMatchObject({
      ok: true,
      next: [{ id: "d1", status: "decided", source: "workbench", createdAt: nowISO }],
      warnings: [],
    });
  });

  test("an open decision can be restated and keeps what the draft leaves out", () => {
    const stored = decision({ id: "d1", alternatives: ["回师门"], relatedEpisodeId: "e3", landingState: "第三章已埋" });
    const result = apply(
      [stored],
      [
        {
          op: "register",
          decision: { id: "d1", ...words, summary: "林晚另立门户", status: "decided", supersededBy: "d9" },
        },
      ],
    );
    // Alternatives, episode, landing state and creation time come from the stored decision,
    // although the draft schema fills in an empty list of alternatives. The source turns into the
    // draft's default, and the successor "d9" named in the draft is not taken over.
    const restated = { ...stored, summary: "林晚另立门户", status: "decided", source: "workbench" };
    expect(result).toEqual({ ok: true, next: [restated], warnings: [] });
    expect(stored.status).toBe("open");
  });
});

test("a superseded decision points to its successor and stays final", () => {
  // Actions build on each other within a batch: the second one supersedes "b", which exists only
  // since the first.
  const first = apply(
    [decision({ id: "a", status: "decided" })],
    [
      { op: "supersede", oldId: "a", decision: { id: "b", ...words } },
      { op: "supersede", oldId: "b", decision: { id: "c", ...words } },
    ],
  );
  expect(first).toMatchObject({
    next: [
      { id: "a", status: "superseded", supersededBy: "b" },
      { id: "b", status: "superseded", supersededBy: "c" },
      { id: "c", status: "open", createdAt: nowISO },
    ],
  });
});

test("the author's own decisions change only by force", () => {
  const stored = [decision({ id: "d1", source: "user" })];
  const drop = [{ op: "drop", id: "d1", reason: "改走双线" }];
  expect(apply(stored, drop)).toEqual({
    ok: false,
    error: "决策 'd1' 是作者拍板（source:'user'）--放弃须显式 force",
  });
  // Force lifts the protection of the author's decision; the move from open to dropped is one the
  // transitions allow anyway.
  expect(apply(stored, drop, true)).toMatchObject({ next: [{ status: "dropped", dropReason: "改走双线" }] });
});

// The rows lean on three stored decisions: "own" is the author's, "set" is decided and "gone" is
// dropped. Registering "set" again fails because the draft's status defaults to open, and decided
// may only become superseded or dropped. A successor that reuses the id of its target gets a
// message of its own, although that id also exists already.
test.each([
  [
    { op: "register", decision: { id: "n", ...words, status: "dropped" } },
    "register 决策 status 须 open|decided，收到 'dropped'（id=n）",
  ],
  [{ op: "register", decision: { id: "own", ...words } }, "决策 'own' 是作者拍板（source:'user'）--改写须显式 force"],
  [
    { op: "register", decision: { id: "set", ...words } },
    "决策 'set' 不允许 decided->open（编辑走 supersede，重议走 supersede+新 open）",
  ],
  [{ op: "supersede", oldId: "x", decision: { id: "n", ...words } }, "supersede 目标 'x' 不存在"],
  [
    { op: "supersede", oldId: "own", decision: { id: "n", ...words } },
    "决策 'own' 是作者拍板（source:'user'）--取代须显式 force",
  ],
  [
    { op: "supersede", oldId: "gone", decision: { id: "n", ...words } },
    "决策 'gone'（dropped）不可再 superseded（终态不可抹，再决策 register 新 id）",
  ],
  [
    { op: "supersede", oldId: "set", decision: { id: "n", ...words, status: "dropped" } },
    "supersede 新决策 status 须 open|decided，收到 'dropped'（id=n）",
  ],
  [
    { op: "supersede", oldId: "set", decision: { id: "set", ...words } },
    "supersede 新决策 id 不得等于 oldId（'set'）--取代者是新决策",
  ],
  [{ op: "supersede", oldId: "set", decision: { id: "own", ...words } }, "supersede 新决策 id 'own' 已存在--id 须唯一"],
  [{ op: "drop", id: "x", reason: "无" }, "drop 目标 'x' 不存在"],
  [{ op: "drop", id: "gone", reason: "无" }, "决策 'gone'（dropped）不可再 dropped（终态）"],
])("one refused action undoes its batch: %#", (refused, error) => {
  const stored = [
    decision({ id: "own", source: "user" }),
    decision({ id: "set", status: "decided" }),
    decision({ id: "gone", status: "dropped" }),
  ];
  // The first action is valid by itself. The exact match on the result shows that no partly
  // changed record is returned with the error.
  expect(apply(stored, [{ op: "register", decision: { id: "new", ...words } }, refused])).toEqual({ ok: false, error });
});

test("a successor that is missing from the record is a warning, not a refusal", () => {
  const stored = [decision({ id: "a", status: "superseded", supersededBy: "lost" })];
  // The batch only adds "b", but the dangling link sits in "a": the whole record is checked, not
  // just what was touched.
  expect(apply(stored, [{ op: "register", decision: { id: "b", ...words } }])).toMatchObject({
    ok: true,
    warnings: ["决策 'a' 的 supersededBy 'lost' 悬空（指向不存在的决策 id）"],
  });
});

test("an episode sees its own decisions and those of the whole story", () => {
  // "settled" is there to be dropped by the status filter. The two decisions of e2 share a time to
  // pin down how ties are ordered.
  const stored = [
    decision({ id: "whole", createdAt: "2026-01-01" }),
    decision({ id: "e1", relatedEpisodeId: "e1", createdAt: "2026-01-03" }),
    decision({ id: "e2", relatedEpisodeId: "e2", createdAt: "2026-01-02" }),
    decision({ id: "e2-same-time", relatedEpisodeId: "e2", createdAt: "2026-01-02" }),
    decision({ id: "settled", status: "decided" }),
  ];
  const ids = (options: object) => collectRelevantDecisions(stored, { status: "open", ...options }).map(({ id }) => id);
  expect(ids({ episodeId: "e2" })).toEqual(["whole", "e2", "e2-same-time"]);
  expect(ids({})).toEqual(["whole"]);
  // Newest first turns the times around but not the ties: "e2" still precedes "e2-same-time", so
  // simply reversing the ascending list would fail here.
  expect(ids({ includeEpisodeScoped: true, newestFirst: true })).toEqual(["e1", "e2", "e2-same-time", "whole"]);
  // A story without any record gives an empty list rather than an error.
  expect(collectRelevantDecisions(undefined, { status: "open" })).toEqual([]);
});
