/*
 * Tries the pool with its default process layer and a test agent, in a temporary folder for each
 * test. Time is in the hands of the tests: `now` is a variable, and the timer of the idle sweep is
 * caught in `sweep` to be fired by hand, while other timers run for real. Working folders are made
 * below `work`, so an empty `work` shows that the processes have gone and cleaned up. What reached
 * the agent is read from its own record of turns and starts.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  type CommandLineAgentInTest,
  installCommandLineAgent,
} from "../../../../../../../tests/support/command-line-agent/install-agent";
import type { TurnSession } from "../turn/turn-session";
import type { SpawnSpec } from "./process-record";
import { type AgyPoolOptions, AgySessionPool } from "./session-pool";
import { defaultAgyPoolDeps } from "./spawn-agent";

/**
 * Has to equal the pool's default interval, because the timer of the sweep is told from the others
 * by this number alone.
 */
const SWEEP_MS = 60_000;

let folder: string;
let agent: CommandLineAgentInTest;
let pool: AgySessionPool;
let now: number;
let sweep: () => void;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "session-pool-"));
  mkdirSync(join(folder, "work"));
  agent = installCommandLineAgent(join(folder, "agy"));
  now = 0;
  pool = createPool();
});
afterEach(async () => {
  pool.dispose();
  // `dispose` returns before the processes have ended, so the folder may only be removed after
  // this wait. It is longer than the five seconds after which a hanging process is killed.
  await vi.waitFor(
    () => expect(readdirSync(join(folder, "work")), "working folders go with their processes").toEqual([]),
    20_000,
  );
  rmSync(folder, { recursive: true });
});

function createPool(options?: AgyPoolOptions) {
  const real = defaultAgyPoolDeps();
  return new AgySessionPool(
    {
      ...real,
      warn: () => undefined,
      now: () => now,
      mkdtemp: async (prefix) => mkdtempSync(join(folder, "work", prefix)),
      setTimer(fire, ms) {
        if (ms === SWEEP_MS) sweep = fire;
        return ms === SWEEP_MS ? { clear: () => undefined } : real.setTimer(fire, ms);
      },
    },
    options,
  );
}

const key = (sessionKey: string) => ({ sessionKey, keyId: "k", modelId: "m" });
const spec = (more: Partial<SpawnSpec> = {}): SpawnSpec => ({ executable: agent.executable, args: [], ...more });

/** Says something to the process, and waits until that has arrived and the turn may end. */
async function speak(session: TurnSession, text: string, until?: Promise<void>): Promise<void> {
  const heard = () => agent.turns().filter(({ content }) => content === text).length;
  const before = heard();
  await session.writeLine(JSON.stringify({ message: { content: text } }));
  // The count has to grow, as the same text may have been said in an earlier turn.
  await expect.poll(heard).toBeGreaterThan(before);
  await until;
}
const say = (sessionKey: string, until?: Promise<void>, signal?: AbortSignal) =>
  pool.runTurn(key(sessionKey), spec(), signal, (session) => speak(session, sessionKey, until));

/**
 * A promise that the test resolves itself, to keep turns busy for as long as it needs.
 */
function gate() {
  let open: () => void = () => undefined;
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { open, opened };
}

it("gives each conversation one process, and a fourth one the place of the longest idle", async () => {
  const { open, opened } = gate();
  // Three turns fill the default cap and stay busy until the gate opens.
  const busy = ["a", "b", "c"].map((name) => say(name, opened));
  // The key of a running turn: this one waits for the process of a and does not ask for a place of
  // its own.
  const again = say("a");
  const stop = new AbortController();
  const stopped = say("d", undefined, stop.signal);
  await expect.poll(() => agent.turns()).toHaveLength(3);
  // This turn was still waiting for a place, so it must end without ever having started a process.
  stop.abort();
  await expect(stopped).rejects.toThrow("antigravity-cli generation aborted");
  const fourth = say("d");
  expect(agent.starts()).toHaveLength(3);
  open();
  await Promise.all([...busy, again, fourth]);

  const pidsOf = (text: string) => agent.turns().flatMap(({ pid, content }) => (content === text ? pid : []));
  // One each for a, b and c, and one for d, which could start only after an idle process had made
  // room.
  expect(agent.starts()).toHaveLength(4);
  expect(new Set(pidsOf("a")).size, "both turns of one conversation").toBe(1);
  expect(pidsOf("a")).toHaveLength(2);
});

it("stops a process that nobody has used for too long", async () => {
  await say("a");
  // Idle for exactly the limit, which is not yet too long, so the process stays.
  now = 600_000;
  sweep();
  await say("a");
  expect(agent.starts()).toHaveLength(1);
  // The second turn was at 600,000. At 1,200,001 the process has been idle for 600,001, one
  // millisecond more than allowed.
  now += 600_001;
  sweep();
  await expect.poll(() => agent.entries().at(-1)?.event).toBe("end");
  await say("a");
  expect(agent.starts()).toHaveLength(2);
});

it("leaves no process behind that was restarted after its conversation had lost the first", async () => {
  await pool.runTurn(key("a"), spec(), undefined, async (session) => {
    await speak(session, "a");
    // Takes the entry out of the table and kills its process. The restart then puts a new process
    // under an entry that the pool no longer knows, and the end of the turn has to stop it.
    session.invalidate("test");
    await session.restart();
    await speak(session, "b");
  });
  expect(agent.starts()).toHaveLength(2);
  await expect.poll(() => readdirSync(join(folder, "work"))).toEqual([]);
});

it("refuses turns once it is disposed, also those whose process was just starting", async () => {
  // Not awaited, so `dispose` comes while the start has got no further than its working folder.
  const starting = say("a");
  pool.dispose();
  await expect(starting).rejects.toThrow("session pool disposed");
  await expect(say("b")).rejects.toThrow("session pool disposed");
});

it("prepares a home once for the processes that share it, and anew when its session was opened anew", async () => {
  const homeDir = join(folder, "home");
  let prepared = 0;
  const atHome = (homeToken: string, homeOwner = "s1") =>
    spec({
      homeDir,
      homeOwner,
      homeToken,
      async prepareHome(dir) {
        // Throws if the folder is still there, so a second preparation without a removal in
        // between fails the test.
        mkdirSync(dir);
        // Leaves time for the other process to come upon a folder without its token, should it not
        // wait for its turn.
        await new Promise((resolve) => setTimeout(resolve, 20));
        writeFileSync(join(dir, "token"), `${homeToken} ${++prepared}`);
      },
    });
  const readHome = () => readFileSync(join(homeDir, "token"), "utf8");
  const turnAt = (name: string, home: SpawnSpec) =>
    pool.runTurn(key(name), home, undefined, async (session) => {
      await speak(session, name);
      return readHome();
    });

  // Two keys share one home and one token, so the second process joins without preparing: the
  // count stays at 1 for both.
  expect(await Promise.all([turnAt("a", atHome("t1")), turnAt("b", atHome("t1"))])).toEqual(["t1 1", "t1 1"]);
  await expect(turnAt("c", atHome("t1", "s2"))).rejects.toThrow(`${homeDir} is owned by session s1, refusing s2`);
  await pool.runTurn(key("a"), atHome("t1"), undefined, (session) => session.restart());
  expect(readHome(), "a restart keeps the home").toBe("t1 1");

  // The idle processes of a and b still hold the folder under the old token. They have to end and
  // the folder has to go before it is prepared for the second time.
  expect(await turnAt("c", atHome("t2")), "under another key").toBe("t2 2");
  expect(await turnAt("c", atHome("t3")), "under the same key").toBe("t3 3");
  const lost = pool.runTurn(key("c"), atHome("t3"), undefined, async () => {
    // An error of this name makes the pool treat the turn as aborted and kill the process.
    throw Object.assign(new Error("stopped"), { name: "AbortError" });
  });
  await expect(lost).rejects.toThrow("stopped");
  // The killed process may not have gone yet, so this turn has to wait for its exit and for the
  // removal of the folder.
  expect(await turnAt("c", atHome("t4")), "right after a stop").toBe("t4 4");
  pool.dispose();
  await expect.poll(() => existsSync(homeDir)).toBe(false);
});
