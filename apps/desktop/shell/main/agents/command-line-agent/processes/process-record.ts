/*
 * Starts agent processes and wraps each in a record whose listeners can change from turn to turn.
 * Starting makes a working folder, takes a hold on the private home if the spec names one, spawns,
 * and connects the record to the handle; the exit gives both folders back. The hold exists before
 * the process does, so a promise joins the two and lets others wait for the start before they stop
 * it.
 */
import { keepErrorOutput } from "../turn/error-output";
import type { SetTimer } from "../turn/turn-session";
import type { AgentProcess, AgyPoolDeps } from "./agent-process";
import type { createPrivateHomes, HomeHold, PrivateHome } from "./private-homes";

/** Closing its input asks the agent to finish. This is how long it may take. */
export const GRACEFUL_EXIT_KILL_MS = 5000;

export interface SpawnSpec extends Partial<PrivateHome> {
  executable: string;
  args: readonly string[];
  /** Laid over the environment of this process. */
  env?: Readonly<Record<string, string>>;
}

/** A process of the pool, with those who listen to it. */
export interface ProcessRecord {
  handle: AgentProcess;
  homeToken?: string;
  exited: boolean;
  exitCode?: number;
  /**
   * Resolves once `exited` and `exitCode` are set, and never rejects.
   */
  whenExited: Promise<void>;
  /** For the pool itself. */
  exitObservers: (() => void)[];
  turnExitObserver?: (exitCode: number | undefined) => void;
  lineTap?: (line: string) => void;
  setStderrTap(tap: ((chunk: string) => void) | undefined): void;
}

export function createProcessStarter(
  { spawn, mkdtemp, removeDir, setTimer }: Pick<AgyPoolDeps, "spawn" | "mkdtemp" | "removeDir" | "setTimer">,
  homes: ReturnType<typeof createPrivateHomes>,
) {
  const removeQuietly = (dir: string) => void removeDir(dir).catch(() => undefined);

  /** Starts a process in an empty folder of its own, which goes with it. */
  return async function startProcess(spec: SpawnSpec): Promise<ProcessRecord> {
    const { executable, args, env, homeDir, homeToken } = spec;
    const cwd = await mkdtemp("agy-");
    // The function given to `Promise` runs at once, so this empty one is replaced before anybody
    // can call it.
    let announceStart: (record?: ProcessRecord) => void = () => undefined;
    const whenStarted = new Promise<ProcessRecord | undefined>((resolve) => {
      announceStart = resolve;
    });
    const hold: HomeHold = {
      token: homeToken,
      async endProcess() {
        // Without a record the start has failed, so there is nothing to stop and whoever waits for
        // the home may go on.
        const record = await whenStarted;
        if (record) await stopGracefully(record, setTimer);
      },
    };
    const cleanUp = () => {
      removeQuietly(cwd);
      if (homeDir) homes.giveBack(homeDir, hold);
    };
    try {
      if (homeDir) await homes.take({ ...spec, homeDir }, hold);
      const record = recordOf(spawn(executable, args, { cwd, env }), homeToken, cleanUp);
      announceStart(record);
      return record;
    } catch (error) {
      // Releases those who wait in `endProcess`, which would otherwise hang. The clean-up also
      // suits a hold that was refused, because `giveBack` ignores one it does not know.
      announceStart();
      cleanUp();
      throw error;
    }
  };
}

function recordOf(handle: AgentProcess, homeToken: string | undefined, cleanUp: () => void): ProcessRecord {
  // A fresh process may say why it cannot work before its first turn listens.
  const earlyErrors = keepErrorOutput();
  let stderrTap: ((chunk: string) => void) | undefined;
  let wasTapped = false;
  let announceExit: () => void = () => undefined;
  const record: ProcessRecord = {
    handle,
    homeToken,
    exited: false,
    whenExited: new Promise((resolve) => {
      announceExit = resolve;
    }),
    exitObservers: [],
    setStderrTap(tap) {
      stderrTap = tap;
      // Only the first real tap gets the early errors. Setting `undefined` before that does not
      // count as listening, so the text is kept.
      const early = wasTapped ? "" : earlyErrors.excerpt();
      wasTapped ||= tap !== undefined;
      if (early) tap?.(early);
    },
  };
  // `lineTap` is looked up for each line, so a turn can change it at any time. Lines that come
  // while none is set are dropped.
  handle.onStdoutLine((line) => record.lineTap?.(line));
  handle.onStderrData((chunk) => {
    if (!wasTapped) earlyErrors.append(chunk);
    stderrTap?.(chunk);
  });
  // The state is set before anyone is told, so that observers already see the process as gone.
  // `onExit` may call back at once, in which case the record is returned with `exited` true.
  handle.onExit((exitCode) => {
    record.exited = true;
    record.exitCode = exitCode;
    announceExit();
    record.turnExitObserver?.(exitCode);
    for (const observe of record.exitObservers.splice(0)) observe();
    cleanUp();
  });
  return record;
}

export async function stopGracefully({ handle, exited, whenExited }: ProcessRecord, setTimer: SetTimer): Promise<void> {
  if (exited) return;
  // Set before the input is closed and cleared after the exit: a process that ends after two
  // seconds is never killed, one that hangs is killed after five.
  const backstop = setTimer(() => handle.kill(), GRACEFUL_EXIT_KILL_MS);
  handle.endStdin();
  await whenExited;
  backstop.clear();
}
