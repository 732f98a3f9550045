/*
 * Drives the event pump with real leases and stop controllers, and records what it pushes and
 * logs. A child counts as alive while a controller is registered under its session id.
 */
import type { AgentSession, BgUpdate, RuntimeEventPayload } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createProjectRunLeases } from "./project-run-lease";
import { createRuntimeEventPump } from "./runtime-event-pump";
import { createStopControllers } from "./stop-controllers";

it("knows background children as alive from their first word to their end, and only as many as a project may have", () => {
  const stopControllers = createStopControllers();
  const { log, entries } = createRecordedLog();
  const sent: unknown[] = [];
  const session = (id: string) =>
    ({ id, projectPath: "/work/长夜", ...(id !== "leader" && { sessionRole: "child" }) }) as AgentSession;
  const pump = createRuntimeEventPump({
    channels: { push: (_channel, event) => sent.push(event) },
    getSession: session,
    leases: createProjectRunLeases(),
    stopControllers,
    log,
  });
  const speak = (sessionId: string): RuntimeEventPayload => {
    const event = { type: "started", data: {} } as const;
    return { type: "child", data: { source: "subagent", role: "researcher", sessionId, depth: 1, event } };
  };
  const alive = () => ["leader", "a", "b", "c", "d", "e"].filter(stopControllers.hasLiveWork);

  // The event speaks of child a but arrives under the leader's session, which has no child role,
  // so nobody is booked.
  pump("leader", speak("a"));
  expect(alive()).toEqual([]);
  // With a, b and c the limit of 3 is reached. The first event of d is refused and logged; the
  // second finds d already noted and stays silent.
  for (const child of ["a", "b", "c", "d", "d"]) pump(child, speak(child));
  expect(alive()).toEqual(["a", "b", "c"]);
  expect(entries).toMatchObject([{ childSessionId: "d", runningCount: 3, cap: 3 }]);

  // The end of a child arrives under the leader's session and names the child in its data. That
  // frees the place which e takes next.
  pump("leader", { type: "bg-update", data: { childSessionId: "b" } as BgUpdate });
  pump("e", speak("e"));
  expect(alive()).toEqual(["a", "c", "e"]);
  // One event from the leader, five from the loop, then the update and e: refused children are
  // still shown to the page.
  expect(sent).toHaveLength(8);
  expect(sent.at(-1)).toMatchObject({ type: "child", sessionId: "e", projectPath: "/work/长夜", sessionRole: "child" });
});
