/*
 * Checks how names from a declaration or a chapter's text become card ids, and how those ids feed
 * a ledger, signals and absence statistics. A declaration goes through its schema first, then
 * joins the channel facts; the ledger and the signals are computed from the same inputs. The
 * absence statistics take ledger rows, world patches and chapter windows directly. The tests share
 * no changing state, only one small card index whose overlapping names force a choice of card.
 */
import { expect, test } from "vitest";
import { buildAppearanceGapStats, episodeIdOfSlice } from "./appearance-gaps";
import { castDeclarationSchema } from "./cast-declaration";
import { resolveCastNames } from "./cast-names";
import { type ChannelFact, mergeMentionChannels } from "./mention-ledger";
import { computeMentionSignals, describeMentionSignal } from "./mention-signals";
import { buildCoarseScan } from "./name-scan";

/**
 * The overlaps matter: 小李 is an alias of two cards, 玄哥 is an alias of li but the name of ge, and
 * 李玄 is the beginning of 李玄机. Reordering these cards changes which one owns a shared name.
 */
const cardIndex = [
  { entryId: "li", name: "李玄", aliases: ["小李", "玄哥"] },
  { entryId: "ji", name: "李玄机", aliases: ["小李"] },
  { entryId: "ge", name: "玄哥" },
];
/**
 * A present name carries its attribution in `card`, a mentioned one in `belongsTo`.
 */
const declare = (present: { name: string; card?: string }[], mentioned: { name: string; belongsTo?: string }[] = []) =>
  castDeclarationSchema.parse({ synopsis: " 入山。 ", present, mentioned });
/**
 * `seen` is spread last, so a test states just the facts that differ from a card nobody noticed.
 */
const fact = (entryId: string, seen: Partial<ChannelFact>): ChannelFact => ({
  entryId,
  coarseCount: 0,
  presenceShot: false,
  planLinked: false,
  stateChanged: false,
  ...seen,
});

// 小李 goes to li, the first card with that alias, although its `card` says ji. 玄哥 goes to ge
// because a name beats an alias. 三师叔 matches no card, so its attribution decides and also yields
// an alias suggestion. 老者 stays unresolved, since an attribution that is merely an alias does not
// lead to a card.
test("declared names lead to cards by name, then alias, then attribution", () => {
  const cast = resolveCastNames(
    declare(
      [
        { name: "小李", card: "ji" },
        { name: "玄哥" },
        { name: "三师叔", card: "李玄" },
        { name: "老者", card: "小李" },
      ],
      [{ name: "李玄机" }, { name: "门童" }],
    ),
    cardIndex,
  );
  expect(cast).toEqual({
    present: new Set(["li", "ge"]),
    mentioned: new Set(["ji"]),
    unresolved: [
      { name: "老者", declaredAs: "present", belongsTo: "小李" },
      { name: "门童", declaredAs: "mentioned" },
    ],
    aliasSuggestions: [{ name: "三师叔", entryId: "li" }],
  });
});

// 哈哈哈 counts once because the scan jumps past the first 哈哈 and a single 哈 is left. In the second
// row 玄哥 counts for li, the first card that has it as name or alias, unlike in a declaration. "Al"
// counts in "Al's" and in 阿Al来了, but not in "Also", "Alice" or lower-case "al".
test.each([
  ["李玄机说", { ji: 1 }],
  ["李玄机会来，小李和玄哥也来", { li: 2, ji: 1 }],
  ["哈哈哈", { laugh: 1 }],
  ["𠮷𠮷", { rare: 2 }],
  ["Also, Al's friend Alice met al. 阿Al来了", { al: 2 }],
  ["7号楼对着17号楼", { house: 1 }],
  ["", {}],
])("names in %j are counted once for their longest reading", (text, counts) => {
  // The empty alias must not match anywhere, and 𠮷 takes two UTF-16 units, so the scan has to
  // advance by the name's length.
  const cards = [
    ...cardIndex,
    { entryId: "laugh", name: "哈哈", aliases: [""] },
    { entryId: "rare", name: "𠮷" },
    { entryId: "al", name: "Al" },
    { entryId: "house", name: "7号楼" },
  ];
  expect(Object.fromEntries(buildCoarseScan(text, cards))).toEqual(counts);
});

// 李玄 leads to li by its own name in spite of `belongsTo`, so li is declared as mentioned and ji is
// not declared. The state change still makes li present, hence the hard miss; ji was merely found
// in the text, hence the soft one.
test("with a declaration, the ledger and the signals show who was left out", () => {
  const declaration = declare([{ name: "丙" }, { name: "乙", card: "ge" }], [{ name: "李玄", belongsTo: "ji" }]);
  const channelFacts = [
    fact("li", { stateChanged: true, coarseCount: 3 }),
    fact("ji", { coarseCount: 2 }),
    fact("absent", { planLinked: true }),
  ];
  const channels = { cardIndex, channelFacts, declaration };
  // The ledger holds flags as 0 or 1, where the channel facts hold booleans.
  const unseen = { declared: 0, presenceShot: 0, coarseHit: 0, planLinked: 0, coarseCount: 0, stateChanged: 0 };
  // Rows come in order of entry id, not in that of the facts or cards. A card that was only
  // planned, even one outside the index, is listed as mentioned.
  expect(mergeMentionChannels(channels)).toEqual([
    { ...unseen, entryId: "absent", presence: "mentioned", planLinked: 1, source: "full" },
    { ...unseen, entryId: "ge", presence: "present", declared: 1, source: "full" },
    { ...unseen, entryId: "ji", presence: "mentioned", coarseHit: 1, coarseCount: 2, source: "full" },
    {
      ...unseen,
      entryId: "li",
      presence: "present",
      declared: 1,
      coarseHit: 1,
      coarseCount: 3,
      stateChanged: 1,
      source: "full",
    },
  ]);
  expect(computeMentionSignals({ episodeId: "e1", ...channels })).toEqual([
    { kind: "hard_miss", episodeId: "e1", entryId: "li" },
    { kind: "soft_miss", episodeId: "e1", entryId: "ji", coarseCount: 2 },
    { kind: "plan_deviation", episodeId: "e1", entryId: "absent" },
    { kind: "new_face", episodeId: "e1", name: "丙", declaredAs: "present" },
    { kind: "alias_suggestion", episodeId: "e1", name: "乙", entryId: "ge" },
  ]);
});

// The state change and the text hit of li raise no miss here, as there is no declaration they
// could contradict.
test("without a declaration only the plan can be missed", () => {
  const channelFacts = [fact("li", { stateChanged: true, coarseCount: 1 }), fact("ji", { planLinked: true })];
  expect(mergeMentionChannels({ cardIndex, channelFacts })).toMatchObject([
    { entryId: "ji", presence: "mentioned", source: "conservative" },
    { entryId: "li", presence: "present", source: "conservative" },
  ]);
  expect(computeMentionSignals({ episodeId: "e1", cardIndex, channelFacts }).map(({ kind }) => kind)).toEqual([
    "plan_deviation",
  ]);
});

// The describer must not throw on a record without a kind or an episode id; placeholders fill both
// gaps.
test("signals read as sentences, those of another version too", () => {
  const face = { kind: "new_face", episodeId: "e1", name: "老者", declaredAs: "mentioned", belongsTo: "李玄" };
  expect([face, {}, { kind: "ghost", episodeId: "e2" }].map(describeMentionSignal)).toEqual([
    "[e1] 新面孔「老者」：写手申报他被提及（写手标注归属：李玄），但项目没有对应的卡",
    "[未知章] 未知信号类型（kind=(缺失)）——无法解读，建议重收该章出场账",
    "[e2] 未知信号类型（kind=ghost）——无法解读，建议重收该章出场账",
  ]);
});

// With the present at 10, dated has both chapters dated, so the ledger wins over its patch at 9;
// e2 has no end, so its start 5 counts and the gap is 5. For partly, the undated e3 makes the
// patches decide: the latest is 4, the gap 6. The card ledger-only has no patches and falls back
// to the end of e1, 10 - 3 = 7. The card undated has no time at all and is left out.
test("absences are measured from the ledger where its chapters are dated, else from the world state", () => {
  const windows = [
    { episodeId: "e1", storyTimeStart: 1, storyTimeEnd: 3 },
    { episodeId: "e2", storyTimeStart: 5, storyTimeEnd: null },
    { episodeId: "e3" },
  ];
  const rows = [
    ["dated", "e2"],
    ["dated", "e1"],
    ["partly", "e1"],
    ["partly", "e3"],
    ["undated", "e3"],
    ["ledger-only", "e3"],
    ["ledger-only", "e1"],
  ].map(([entryId = "", episodeId = ""]) => ({ entryId, episodeId }));
  const patches = [
    { subjectId: "dated", storyTime: 9, sliceId: "e9:9" },
    { subjectId: "partly", storyTime: 4, sliceId: "e2:4" },
    { subjectId: "partly", storyTime: 2, sliceId: "e1:2" },
    { subjectId: "world-only", storyTime: 0 },
    { subjectId: "recent", storyTime: 9.5 },
  ];
  // The longest absence comes first. A patch without a slice id, as for world-only, gives no last
  // episode.
  expect(buildAppearanceGapStats(rows, patches, windows, 10)).toEqual([
    { entryId: "world-only", basis: "patches", lastStoryTime: 0, storyTimeGap: 10 },
    { entryId: "ledger-only", basis: "mention", lastEpisodeId: "e1", lastStoryTime: 3, storyTimeGap: 7 },
    { entryId: "partly", basis: "patches", lastEpisodeId: "e2", lastStoryTime: 4, storyTimeGap: 6 },
    { entryId: "dated", basis: "mention", lastEpisodeId: "e2", lastStoryTime: 5, storyTimeGap: 5 },
  ]);
  expect(buildAppearanceGapStats(rows, patches, windows, 10, -1)).toEqual([]);
  // The id is cut at the last colon, so it may contain colons itself, but not begin with one.
  expect(["a:b:2", "ep", ":2", ":b:2"].map(episodeIdOfSlice)).toEqual(["a:b", undefined, undefined, undefined]);
});
