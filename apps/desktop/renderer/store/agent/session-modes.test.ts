/*
 * Runs the session modes against a plain object as the store and a desktop whose calls stay open
 * until the test answers them. A change goes through modes.actions into state, its request lands
 * in sent, and answer settles it, so a test picks each result and can look at the state in
 * between. The setup is built anew before each test, and open can be called again with stored
 * values.
 */
import type { BrimelDesktop, PermissionMode } from "@tessary/shared-contracts";
import { beforeEach, expect, it } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import type { AppState } from "../app-store";
import { storage } from "../storage";
import { createSessionModes, type SessionModes } from "./session-modes";

interface Sent {
  call: unknown[];
  answer(ok: boolean): Promise<void>;
}

let state: AppState;
let modes: SessionModes;
let sent: Sent[];

/**
 * A timer fires after the promise callbacks already queued, so by then an answer has been handled
 * and the next waiting request has gone out.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));
const request = (...call: unknown[]) =>
  new Promise<{ ok: boolean }>((resolve) => {
    sent.push({
      call,
      async answer(ok) {
        resolve({ ok });
        await settled();
      },
    });
  });

/**
 * Storage must be filled before createSessionModes, which reads it at once. The state can follow
 * later, because the closures look it up only when called.
 */
function open(stored: Record<string, unknown> = {}) {
  localStorage.clear();
  for (const [key, value] of Object.entries(stored)) storage.set(key, value);
  const desktop = { setAgentSessionMode: request, setAgentSessionParticipationGear: request };
  modes = createSessionModes(
    (change) => Object.assign(state, typeof change === "function" ? change(state) : change),
    () => state,
    desktop as unknown as BrimelDesktop,
  );
  const view = { agentSessionId: "s1", activeSessionRunning: false, agentError: null, currentProject: { path: "/p" } };
  state = { ...modes.initial, ...view } as AppState;
}

beforeEach(() => {
  installLocalStorage();
  sent = [];
  open();
});

it.each<[string, boolean[], PermissionMode]>([
  ["the last change counts", [false, true], "auto"],
  ["a refused last change returns to what was accepted", [true, false], "readonly"],
  ["two refusals return to what the session had before", [false, false], "suggest"],
])("sends quick changes one after another: %s", async (_, answers, shown) => {
  modes.actions.setAgentMode("readonly");
  modes.actions.setAgentMode("auto");
  expect(state.agentMode).toBe("auto");
  for (const [index, ok] of answers.entries()) {
    await settled();
    // The second request goes out only after the first is answered. With [true, false], readonly
    // is accepted and auto refused, so the mode falls back to readonly, not to suggest.
    expect(sent).toHaveLength(index + 1);
    await sent[index]?.answer(ok);
  }
  expect(state.agentMode).toBe(shown);
  expect(storage.get("agentMode")).toBe(shown);
  expect(state.agentError).toBe(answers.at(-1) ? null : "agent.modeSwitchFailed");
});

it("never takes a change back into another conversation, nor sends one there", async () => {
  modes.actions.setAgentMode("readonly");
  modes.actions.setAgentMode("auto");
  await settled();
  // With s2 in view, the refusal of readonly must not touch the mode shown, and the waiting auto
  // must not be sent.
  state.agentSessionId = "s2";
  await sent[0]?.answer(false);
  expect(sent).toHaveLength(1);
  expect(state).toMatchObject({ agentMode: "auto", agentError: null });
});

it("ignores a change while the first message creates the conversation", () => {
  // No session id yet but already running is the state while sendAgentMessage awaits the creation,
  // whose modes come from a snapshot taken before.
  Object.assign(state, { agentSessionId: null, activeSessionRunning: true });
  modes.actions.setAgentMode("auto");
  expect(state.agentMode).toBe("suggest");
});

it("names the gear's companions only where the conversation has or had others than every new one", async () => {
  const all = ["direction_turn", "protagonist_safety", "information_gap"] as const;
  modes.actions.setAgentParticipationGear("steer", { balancedAskCategories: [...all] });
  modes.actions.setAgentParticipationGear("balanced", { balancedAskCategories: ["direction_turn"] });
  // The third change has to wait for these answers: whether options go along is decided when the
  // change is made, and only an accepted request with options raises that flag.
  for (const index of [0, 1]) {
    await settled();
    await sent[index]?.answer(true);
  }
  modes.actions.setAgentParticipationGear("smart", { balancedAskCategories: [...all] });
  await settled();
  // The first call carries no options although its categories are ordered differently from the
  // default. The third names the default ones, since the session had taken others.
  expect(sent.map(({ call }) => call.slice(2))).toEqual([
    ["steer", undefined],
    ["balanced", { balancedAskCategories: ["direction_turn"], trustAdjudication: false }],
    ["smart", { balancedAskCategories: all, trustAdjudication: false }],
  ]);
});

// A wrong case, an empty list or the text "true" falls back to the default. One unknown category
// discards the whole list, not just itself.
it.each([
  [{ agentMode: "Auto", agentBalancedAskCategories: [], agentTrustAdjudication: "true" }, {}],
  [{ agentParticipationGear: "turbo", agentBalancedAskCategories: ["information_gap", "all"] }, {}],
  [
    { agentMode: "auto", agentTrustAdjudication: true },
    { agentMode: "auto", agentTrustAdjudication: true },
  ],
])("begins with the modes that were stored, if they exist: %j", (stored, read) => {
  open(stored);
  expect(modes.initial).toEqual({
    agentMode: "suggest",
    agentBehaviorMode: "normal",
    agentParticipationGear: "smart",
    agentBalancedAskCategories: ["protagonist_safety", "information_gap", "direction_turn"],
    agentTrustAdjudication: false,
    ...read,
  });
});
