import type { GenerationLane, ThinkingControl } from "@tessary/shared-contracts";

export interface PrintTimeout {
  /** As the agent's command line takes it. */
  flag: string;
  ms: number;
}

/** How long the agent itself gives a turn. */
const PRINT_TIMEOUTS: Record<GenerationLane, PrintTimeout> = {
  dialogue: { flag: "3m", ms: 180_000 },
  background: { flag: "12m", ms: 720_000 },
};
export const PRINT_TIMEOUT_DEFAULT: PrintTimeout = { flag: "5m", ms: 300_000 };
export const BRIDGE_PRINT_TIMEOUT: PrintTimeout = { flag: "30m", ms: 1_800_000 };

/** What our own deadline adds to the agent's. */
export const PRINT_TIMEOUT_GRACE_MS = 60_000;
export const BRIDGE_PRINT_TIMEOUT_GRACE_MS = 300_000;

export interface CliArgsInput {
  model: string;
  lane?: GenerationLane;
  thinking?: ThinkingControl;
  /** Instead of the lane's. */
  printTimeout?: PrintTimeout;
  agentName?: string;
}

/** The command line of a process that serves turns. */
export function buildCliArgs({ model, lane, thinking, printTimeout, agentName }: CliArgsInput): string[] {
  const effort = effortArgForThinking(thinking);
  return [
    ...["--input-format", "stream-json", "--output-format", "stream-json", "--disable-slash-commands"],
    ...["--model", model],
    ...["--print-timeout", (printTimeout ?? printTimeoutForLane(lane)).flag],
    ...(effort ? ["--effort", effort] : []),
    ...(agentName ? ["--agent", agentName] : []),
  ];
}

export const printTimeoutForLane = (lane: GenerationLane | undefined): PrintTimeout =>
  lane ? PRINT_TIMEOUTS[lane] : PRINT_TIMEOUT_DEFAULT;

/** The agent knows three levels; the others leave the choice to it. */
export function effortArgForThinking(thinking: ThinkingControl | undefined): "low" | "medium" | "high" | undefined {
  const level = thinking?.level;
  return level === "low" || level === "medium" || level === "high" ? level : undefined;
}
