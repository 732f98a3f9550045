/*
 * Follows a director's edit from the raw reply to its effect on a small story of three scenes. The
 * first part reads proposals out of replies and looks only at which scenes they revise. The rest
 * parses edits by the schema, expands them into actions and applies those to the shared `graph` or
 * to an empty promise registry, comparing what comes out. The last tests try whole batches and
 * compare the errors that block them. The fixtures are shared and left unchanged; a test that
 * needs another story builds a new one.
 */
import { expect, test } from "vitest";
import { applySceneGraphActions } from "../scene-graph/scene-actions";
import { type SceneEdge, type SceneGraph, sceneGraphSchema } from "../scene-graph/scene-records";
import { applyPromiseActions } from "../story-ledgers/apply-promise-actions";
import { promiseRegistrySchema } from "../story-ledgers/promise-records";
import { validateAtomicEditOps } from "./check-edits";
import { type AtomicEditOp, atomicEditOpSchema, atomicEditProposalSchema } from "./edit-operations";
import { collectCreatedSceneIds, expandAtomicEditOp } from "./expand-edit";
import { parseDirectorAtomicEdits } from "./read-proposals";

/**
 * The patch names a scene of its own on purpose: `sceneId` has to win over it when the edit is
 * expanded.
 */
const revise = (sceneId: string) => ({
  op: { op: "revise_event", sceneId, patch: { id: "other", summary: "他为妹妹而来" } },
  rationale: "动机太弱",
});
/**
 * The label is written out as given, so a case can try an empty one or one in capitals.
 */
const fence = (value: unknown, label = "json") => `\`\`\`${label}\n${JSON.stringify(value)}\n\`\`\``;
/**
 * Any other kind of edit yields false, which no expected list holds, so a stray one fails the
 * comparison.
 */
const revisedScenes = (reply: string | undefined) =>
  parseDirectorAtomicEdits(reply).map(({ op }) => op.op === "revise_event" && op.sceneId);

/**
 * A sound edit that is still no proposal, as the schema demands a rationale.
 */
const withoutRationale = { op: revise("s2").op };
/**
 * The ASCII brackets matter: in a search for the widest bracket span they become its start, and
 * the span is then no JSON.
 */
const prose = "【修复】[见下]";

// The fences are read one by one until one yields a proposal, so s3 in a later block is never
// reached. Where no fence serves, the span from the first bracket to the last is tried. That
// rescues a block labelled "JSON" standing alone, but with `prose` in front the span starts at
// "[见下]" and cannot be parsed. An open fence fails for the same reason.
test.each<[string, string | undefined, string[]]>([
  ["no reply", undefined, []],
  ["other JSON only", fence({ entries: [] }), []],
  [
    "the first block with proposals",
    [{ entries: [] }, { atomicEditProposals: [revise("s1"), revise("s2")] }, [revise("s3")]]
      .map((v) => fence(v))
      .join(prose),
    ["s1", "s2"],
  ],
  ["a bare proposal between prose", `建议：${JSON.stringify(revise("s1"))}。`, ["s1"]],
  ["a bad proposal spoils its envelope", fence({ atomicEditProposals: [revise("s1"), withoutRationale] }), []],
  ["a bad proposal in a bare list is left out", fence([revise("s1"), withoutRationale, revise("s3")]), ["s1", "s3"]],
  ["an empty envelope does not end the search", fence({ atomicEditProposals: [] }) + fence(revise("s1"), ""), ["s1"]],
  ["another label, found by its brackets", fence([revise("s1")], "JSON"), ["s1"]],
  ["another label amid brackets", prose + fence([revise("s1")], "JSON"), []],
  ["an open fence", `${prose}\`\`\`json\n${JSON.stringify([revise("s1")])}`, []],
])("reading the director's reply: %s", (_, reply, scenes) => {
  expect(revisedScenes(reply)).toEqual(scenes);
});

/**
 * `status` is not among the fields that the schema picks for a repair's promise.
 */
const foreshadow = {
  op: "add_foreshadow",
  promise: { id: "p1", title: "断剑", summary: "剑为何断", status: "fulfilled" },
  plantBeatSceneId: "s1",
  payoffBeatSceneId: "s3",
};

test("a promise is not paid off in the scene that plants it", () => {
  const sameScene = atomicEditProposalSchema.safeParse({
    op: { ...foreshadow, payoffBeatSceneId: "s1" },
    rationale: "缺伏笔",
  });
  // The rule sits on the edit, so its path gains "op" from the proposal around it. One path also
  // means that nothing else was refused.
  expect(sameScene.error?.issues.map(({ path }) => path)).toEqual([["op", "payoffBeatSceneId"]]);
});

/**
 * The default id is spelt unlike those of `edgeId`, so edges of the story and edges of an edit
 * cannot be mixed up.
 */
const edge = (from: string, to: string, type: SceneEdge["type"] = "CAUSAL", id = `${type} ${from} ${to}`) => ({
  id,
  from,
  to,
  type,
});
const scenes = (...ids: string[]) =>
  ids.map((id) => ({ id, storyTime: 0, presentationOrder: { chapter: 0, pos: 0 }, role: "core-anchor" }));
/**
 * s1 leads to s2 by two causal edges and one of suspense. A twist has to take both of the former
 * and leave the latter.
 */
const graph: SceneGraph = sceneGraphSchema.parse({
  nodes: scenes("s1", "s2", "s3"),
  edges: [edge("s1", "s2"), edge("s1", "s2", "CAUSAL", "twin"), edge("s1", "s2", "SUSPENSE"), edge("s2", "s3")],
});
/**
 * Parsing also fills in defaults: without it, a twist that rewires nothing would have no list to
 * go through.
 */
const parsed = (edit: unknown): AtomicEditOp => atomicEditOpSchema.parse(edit);
/**
 * Expands against the same graph that it changes, because a twist looks up the edges to remove
 * there.
 */
const edited = (edit: AtomicEditOp, on = graph) =>
  applySceneGraphActions(on, expandAtomicEditOp(edit, { sceneGraph: on }).sceneGraphActions);

// The last two columns are edges removed and added, each as type and id. "CAUSAL CAUSAL s1 s2" is
// therefore the type followed by an id that itself starts with the type. The twist names s2 twice
// and still gets a single edge to it.
test.each<[string, unknown, string[], string[]]>([
  [
    "a bridge joins both scenes",
    { op: "add_plot_bridge", between: { fromSceneId: "s1", toSceneId: "s3" }, bridgeScene: { id: "new" } },
    [],
    ["CAUSAL bridge-in:s1->new", "CAUSAL bridge-out:new->s3"],
  ],
  [
    "a hook in a scene of its own",
    { op: "add_suspense", atSceneId: "s1", suspenseScene: { id: "new" }, resolveTowardsSceneId: "s3" },
    [],
    ["CAUSAL suspense-attach:s1->new", "SUSPENSE suspense:new->s3"],
  ],
  [
    "a hook between scenes that exist",
    { op: "add_suspense", atSceneId: "s1", resolveTowardsSceneId: "s3" },
    [],
    ["SUSPENSE suspense:s1->s3"],
  ],
  [
    "a twist takes over the causal edges, and them only",
    { op: "insert_twist", afterSceneId: "s1", twistScene: { id: "new" }, rewireEdgesTo: ["s2", "s2"] },
    ["CAUSAL CAUSAL s1 s2", "CAUSAL twin"],
    ["CAUSAL twist-in:s1->new", "CAUSAL twist-out:new->s2"],
  ],
])("%s", (_, edit, removed, added) => {
  const named = ({ edges }: SceneGraph) => edges.map(({ type, id }) => `${type} ${id}`);
  const after = edited(parsed(edit));
  expect(named(graph).filter((name) => !named(after).includes(name))).toEqual(removed);
  expect(named(after).filter((name) => !named(graph).includes(name))).toEqual(added);
  // New scenes go behind the three of the story. For the hook without a scene both sides are
  // empty.
  expect(after.nodes.slice(3).map(({ id }) => id)).toEqual([...collectCreatedSceneIds([parsed(edit)])]);
  // Applying the edit again changes nothing: ids repeat, and the twist finds no causal edge from
  // s1 to s2 left to remove.
  expect(edited(parsed(edit), after)).toEqual(after);
});

test("a twist is a reversal unless it says otherwise, and a revision stays with its scene", () => {
  // Spreading undefined adds no key, so the scene really lacks an outcome instead of holding an
  // empty one.
  const twist = (outcomeType?: string) =>
    parsed({ op: "insert_twist", afterSceneId: "s1", twistScene: { id: "new", ...(outcomeType && { outcomeType }) } });
  expect(edited(twist()).nodes.at(-1)?.outcomeType).toBe("反转");
  expect(edited(twist("惨胜")).nodes.at(-1)?.outcomeType).toBe("惨胜");
  // The patch's id "other" neither renames s2 nor adds a scene.
  expect(edited(parsed(revise("s2").op)).nodes).toEqual(
    graph.nodes.map((scene) => (scene.id === "s2" ? { ...scene, summary: "他为妹妹而来" } : scene)),
  );
});

test("a foreshadowing registers its promise with the plant and the payoff", () => {
  const { promiseActions } = expandAtomicEditOp(parsed(foreshadow), { sceneGraph: graph });
  const { promises, beats } = applyPromiseActions(promiseRegistrySchema.parse({}), promiseActions);
  // The edit gives no importance; 0.5 is what a promise gets without one.
  expect(promises).toMatchObject([{ id: "p1", title: "断剑", importance: 0.5 }]);
  expect(beats.map(({ kind, sceneRef }) => [kind, sceneRef])).toEqual([
    ["plant", "s1"],
    ["payoff", "s3"],
  ]);
});

/**
 * s1 leads to s2 and s2 to s3, so this edge back to s1 closes a circle, although it is one of
 * suspense.
 */
const loop = parsed({ op: "add_suspense", atSceneId: "s3", resolveTowardsSceneId: "s1" });
const blocking = (edits: AtomicEditOp[], sceneGraph = graph) => {
  const { valid, blockingIssues } = validateAtomicEditOps(edits, { sceneGraph });
  expect(valid).toBe(blockingIssues.length === 0);
  // The ids are sorted, since the order in which a check names its scenes is of no concern here.
  return blockingIssues.map(({ code, targets }) => `${code} ${targets.map(({ id }) => id).sort()}`);
};

test("a new loop blocks a batch, unless it was there before or the author allows it", () => {
  expect(blocking([loop])).toEqual(["causal-cycle s1,s2,s3"]);
  // The loop is in the story already, so its finding has the same key before and after and is not
  // new.
  expect(blocking([loop], edited(loop))).toEqual([]);
  expect(blocking([loop], { ...graph, art_overrides: [{ check: "causal-cycle" }] })).toEqual([]);
});

test("promises registered twice and beats in unknown scenes block a batch", () => {
  const bridge = parsed({
    op: "add_plot_bridge",
    between: { fromSceneId: "s1", toSceneId: "s3" },
    bridgeScene: { id: "new" },
  });
  const payoffIn = (payoffBeatSceneId: string, id = "p1") =>
    parsed({ ...foreshadow, payoffBeatSceneId, promise: { ...foreshadow.promise, id } });
  // The payoff stands ahead of the bridge that creates its scene. That is fine, as beats are
  // checked against the graph with the whole batch applied.
  expect(blocking([payoffIn("new"), bridge])).toEqual([]);
  // p1 is registered twice but reported once, ahead of the beats. Without the bridge "new" is
  // unknown, while p2 and the beats in s2 pass.
  expect(blocking([payoffIn("new"), payoffIn("s2"), payoffIn("s2", "p2")])).toEqual([
    "promise-duplicate-id p1",
    "promise-dangling-sceneref new",
  ]);
});
