import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** What the agent does in one turn, step by step. Unless it stays silent or ends, a result follows. */
export interface AgentStep {
  /** A piece of the answer. */
  text?: string;
  /** A tool of the bridge. */
  call?: string;
  arguments?: object;
  /** A tool that the agent brings itself; with an error it was refused. */
  ownTool?: string;
  error?: object;
  usage?: Partial<Record<"input" | "output" | "thinking" | "cache_read" | "total", number>>;
  /** Written to its output as it stands. */
  raw?: string;
  stderr?: string;
  pauseMs?: number;
  /** Ends the process with this code. */
  exit?: number;
  isSilent?: boolean;
  /** Laid over the result that ends the turn. */
  result?: { status?: string; response?: string; denied_actions?: unknown[] };
}

export interface ShortRun {
  stdout?: string;
  stderr?: string;
  exitCode?: number;
  isSilent?: boolean;
}

export interface AgentScript {
  /** One list of steps a turn; the last one serves all later turns too. */
  replies: AgentStep[][];
  /** Every turn of processes that are given no tools; these take nothing from `replies` then. */
  withoutTools?: AgentStep[];
  /** Written to standard error when a process begins to serve turns. */
  early?: string;
  /** `agy models`. */
  models: ShortRun;
  /** `agy -p hi`. */
  login: ShortRun;
}

export interface AgentLogEntry {
  pid: number;
  event: "start" | "line" | "tools" | "tool" | "end";
  args?: string[];
  home?: string;
  cwd?: string;
  cwdEntries?: string[];
  line?: string;
  names?: string[];
  name?: string;
  reply?: unknown;
}

const DEFAULT_SCRIPT: AgentScript = {
  replies: [[{ text: "好的。" }]],
  models: { stdout: "writer-large\t大笔\n" },
  login: { stdout: "hi\n" },
};

// Each start of the application removes empty working folders of agents, also those of a test beside this one.
const temporaryFolder = mkdtempSync(join(tmpdir(), "agents-"));
process.env.TMPDIR = temporaryFolder;
process.on("exit", () => rmSync(temporaryFolder, { recursive: true, force: true }));

const SCRIPT_VARIABLE = "COMMAND_LINE_AGENT_SCRIPT";

/**
 * Puts the stand-in for the command-line agent at `executable`. Programs that this process starts find its script, and so
 * does an application started with `environment`.
 */
export function installCommandLineAgent(executable: string) {
  const folder = dirname(executable);
  mkdirSync(folder, { recursive: true });
  copyFileSync(fileURLToPath(new URL("agy.cjs", import.meta.url)), executable);
  chmodSync(executable, 0o755);
  const scriptFile = join(folder, `${basename(executable)}-script.json`);
  const logFile = `${scriptFile}.log`;
  process.env[SCRIPT_VARIABLE] = scriptFile;

  /** What it does from now on. */
  function behave(script: Partial<AgentScript>): void {
    for (const name of readdirSync(folder)) {
      if (name.startsWith(`${basename(scriptFile)}.reply-`)) rmSync(join(folder, name));
    }
    // Whole at once: a process may be reading it.
    writeFileSync(`${scriptFile}.new`, JSON.stringify({ ...DEFAULT_SCRIPT, ...script }));
    renameSync(`${scriptFile}.new`, scriptFile);
  }
  behave({});

  const entries = (): AgentLogEntry[] =>
    existsSync(logFile)
      ? readFileSync(logFile, "utf8")
          .split("\n")
          .filter(Boolean)
          .map((line) => JSON.parse(line))
      : [];
  return {
    executable,
    environment: { [SCRIPT_VARIABLE]: scriptFile },
    behave,
    /** Everything that was asked of it, by all its processes. */
    entries,
    starts: () => entries().filter(({ event }) => event === "start"),
    /** What the turns sent, each with the process that got it. */
    turns: () =>
      entries()
        .filter(({ event }) => event === "line")
        .map(({ pid, line = "" }) => ({ pid, content: JSON.parse(line).message.content as string })),
  };
}

export type CommandLineAgentInTest = ReturnType<typeof installCommandLineAgent>;
