/*
 * Pins how loosely typed reports become values for the panel: error strings, metadata, stored
 * messages and maps kept by session. The helpers are mostly fed well-formed input next to partial
 * or foreign input. What a parser does not recognise gives undefined, and a message with nothing
 * to convert comes back as the same object. Where several signals compete, the cases fix which one
 * wins.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { useToastStore } from "../store/toasts";
import { deriveBridgeLaneActive, parseAgyBridgeConsentError } from "./bridge-consent";
import { extractEscalateFindingsFromMetadata } from "./escalate-findings";
import { mapHistoryImagesToReferences } from "./history-images";
import type { AgentMessage } from "./records";
import { parseChainBusyError, showRunBusyToast } from "./run-busy";
import { deriveSessionBadge, type SessionBadgeState } from "./session-badge";

describe("a refused run", () => {
  // The first case skips "disk full" and keeps the "|" inside the path "/p|q". In the second, the
  // project entry lacks its project part and 7 is no string, so the chain entry, which needs no
  // project, is taken. An entry without "heldBy=" does not count.
  test.each([
    [
      ["disk full", "project_run_active|heldBy=s1|project=/p|q"],
      { kind: "project_run_active", heldBySessionId: "s1", projectPath: "/p|q" },
    ],
    [
      ["project_run_active|heldBy=s1", 7, "chain_run_active|heldBy=chain-run:tessary:9"],
      { kind: "chain_run_active", heldBySessionId: "chain-run:tessary:9" },
    ],
    [["chain_run_active|s1"], undefined],
    [undefined, undefined],
  ])("%j", (errors, info) => {
    expect(parseChainBusyError(errors)).toEqual(info);
  });

  // The toast store is shared by the whole module, so it is emptied to let the exact list below
  // hold.
  beforeEach(() => useToastStore.setState({ toasts: [] }));

  test("is told with the way to the conversation at work; a chapter run has none", () => {
    const jumps: string[] = [];
    const onJump = (id: string) => void jumps.push(id);
    // Three holders, three outcomes: "s1" gets a jump action, an empty id gets the same message
    // without one, and the "chain-run:" id gets the chapter run's message, also without one.
    for (const heldBySessionId of ["s1", "", "chain-run:tessary:9"]) {
      showRunBusyToast({ heldBySessionId, locale: "zh-CN", onJump });
    }
    const { toasts } = useToastStore.getState();
    expect(toasts.map(({ message, level, duration, action }) => [message, level, duration, action?.label])).toEqual([
      ["该项目另一会话正在运行，请先停止或等待其完成", "warning", 6000, "跳转过去"],
      ["该项目另一会话正在运行，请先停止或等待其完成", "warning", 6000, undefined],
      ["本项目写章链正在运行，请等待完成后再试", "warning", 6000, undefined],
    ]);
    // The action must hand over the holder's id, so one click leaves exactly ["s1"] in jumps.
    toasts[0]?.action?.onClick();
    expect(jumps).toEqual(["s1"]);
  });
});

test("findings that lack a part are dropped, unknown attributions left out", () => {
  const finding = { severity: "block", quote: "他", location: "第一段", explanation: "视角" };
  const findings = {
    source: "reader-audit",
    items: [
      { ...finding, subClass: "pov", attribution: "plan_level" },
      { ...finding, severity: "warn", attribution: "fate" },
      { ...finding, severity: "info" },
      { ...finding, location: "" },
      "x",
    ],
  };
  // Two of five items survive. The second keeps its "warn" but loses the attribution "fate"; the
  // others fall for severity "info", an empty location, and being a plain string. A missing route
  // becomes "", and the time is only checked to be a number.
  expect(extractEscalateFindingsFromMetadata({ findings })).toEqual({
    source: "reader-audit",
    route: "",
    items: [
      { ...finding, subClass: "pov", attribution: "plan_level" },
      { ...finding, severity: "warn" },
    ],
    at: expect.any(Number),
  });
  // The fourth entry differs from the accepted findings in its source alone, which shows that
  // "lint" is turned away; the last has no items.
  const others = [
    undefined,
    [],
    { findings: [] },
    { findings: { ...findings, source: "lint" } },
    { findings: { source: "plan-review" } },
  ];
  expect(others.map(extractEscalateFindingsFromMetadata)).toEqual(others.map(() => undefined));
});

test("stored pictures come back as references behind those already there", () => {
  const message: AgentMessage = {
    id: "m",
    role: "user",
    content: "",
    createdAt: 1,
    references: [{ type: "chapter", id: "c1", label: "一" }],
    images: [
      { path: "images/a.png", b64hash: "ab" },
      { path: "", b64hash: "" },
    ],
  };
  // The picture with an empty path is dropped. The other uses its path as id and the last part of
  // it, "a.png", as label.
  expect(mapHistoryImagesToReferences(message).references).toEqual([
    { type: "chapter", id: "c1", label: "一" },
    { type: "image", id: "images/a.png", label: "a.png", path: "images/a.png", b64hash: "ab" },
  ]);
  // One has no usable picture, the other is not the author's. toBe compares identity, so even an
  // equal copy would fail.
  const unchanged: AgentMessage[] = [
    { ...message, images: [{ path: "", b64hash: "" }] },
    { ...message, role: "assistant" },
  ];
  for (const other of unchanged) expect(mapHistoryImagesToReferences(other)).toBe(other);
});

// Rules are split at ";" before they are decoded, so "a%3Bb" stays one rule, "a;b". Empty pieces
// vanish, and "50%", which is no valid escape, is kept as written. The state must directly follow
// the prefix: with rules ahead of it, the message is not recognised.
test.each([
  ["agy_bridge_consent|state=conflict|x=1|rules=a%3Bb;;50%;c", { state: "conflict", conflicts: ["a;b", "50%", "c"] }],
  ["agy_bridge_consent|state=declined", { state: "declined", conflicts: [] }],
  ["agy_bridge_consent|state=granted", undefined],
  ["agy_bridge_consent|rules=a|state=conflict", undefined],
  ["state=conflict", undefined],
])("the command-line agent's consent error %j", (message, ask) => {
  expect(parseAgyBridgeConsentError(message)).toEqual(ask);
});

test("the bridge serves the conversation when its model is the command-line agent's", () => {
  const key = { name: "", models: [] };
  // Cast because only the keys are filled in. "cli" and "default" differ in nothing but their id,
  // so the differing results below come from the id.
  const config = {
    keys: [
      { ...key, id: "cli", protocol: "antigravity-cli" as const, cliExecutable: "agy" },
      { ...key, id: "default", protocol: "antigravity-cli" as const, cliExecutable: "agy" },
      { ...key, id: "api", protocol: "openai-compatible" as const },
    ],
  } as unknown as Parameters<typeof deriveBridgeLaneActive>[3];
  const model = (keyId: string) => ({ keyId, modelId: "m" });
  // The run's active model outranks the one set for conversations: "api" beats "cli" and gives
  // false. A choice without a modelId does not count, nor does the key "default", and a consent
  // other than "ok" rules out even an active "cli".
  expect(deriveBridgeLaneActive("ok", undefined, model("cli"), config)).toBe(true);
  expect(deriveBridgeLaneActive("ok", model("api"), model("cli"), config)).toBe(false);
  expect(deriveBridgeLaneActive("ok", undefined, { keyId: "cli" }, config)).toBe(false);
  expect(deriveBridgeLaneActive("ok", undefined, model("default"), config)).toBe(false);
  expect(deriveBridgeLaneActive("declined", model("cli"), undefined, config)).toBe(false);
});

test("a session's badge: what waits for the author comes first", () => {
  const state: SessionBadgeState = {
    pendingToolConfirmBySession: { a: {} },
    pendingPatchBySession: { b: {} },
    pendingDiffsBySession: { a: [{}], c: [{}], e: [] },
    pausedReviewBySession: { d: {} },
    agentRunStates: {
      a: { phase: "running" },
      c: { phase: "running" },
      e: { phase: "running" },
      f: { phase: "error" },
    },
  };
  // Session a has a confirmation, a diff and a running phase at once, and the confirmation wins;
  // in c the diff beats running. The empty list of e counts as no diff, so it shows running. An
  // error phase (f) and an unknown session (g) both give idle.
  expect([..."abcdefg"].map((id) => deriveSessionBadge(state, id))).toEqual([
    "awaiting_confirm",
    ...["awaiting_review", "awaiting_review", "awaiting_review"],
    ...["running", "idle", "idle"],
  ]);
});
