/*
 * Times the parts that feed a command-line agent and read it back: the transcript and its hashes,
 * the splitting of output into lines, the keeping of error output and the gathering of an answer.
 * The four cases share no state; the last three build their reader, keeper or accumulator anew
 * within the timed work.
 */
import { readLines } from "../apps/desktop/shell/main/agents/command-line-agent/read-lines";
import { keepErrorOutput } from "../apps/desktop/shell/main/agents/command-line-agent/turn/error-output";
import { hashSegments } from "../apps/desktop/shell/main/agents/command-line-agent/turn/feeding";
import {
  applyCliLine,
  createCliTurnAccumulator,
} from "../apps/desktop/shell/main/agents/command-line-agent/turn/read-stream";
import { buildTurnSegments } from "../apps/desktop/shell/main/agents/command-line-agent/turn/transcript";
import { measure } from "./measure";

// A conversation of 2 MB.
const messages = Array.from({ length: 400 }, (_, at) => ({
  role: "user" as const,
  content: `${at}${"夜色落在长街上。".repeat(210)}`,
}));
await measure("transcript and hashes of a conversation of 2 MB", () => hashSegments(buildTurnSegments("", messages)), {
  limitMs: 20,
});

const PIECE_BYTES = 65_536;
/**
 * Three bytes a character make 10.5 MB. As 65,536 divided by 3 leaves 1, pieces end in the middle
 * of characters, and the only line break comes in the last of 161 pieces.
 */
const longLine = Buffer.from(`${"长".repeat(3_500_000)}\n`);
await measure(
  "one line of 10 MB from the agent",
  () => {
    const reader = readLines(() => undefined);
    // subarray shares the buffer's memory, so cutting copies nothing, and it stops at the buffer's
    // end for the short last piece.
    for (let at = 0; at < longLine.length; at += PIECE_BYTES) reader.push(longLine.subarray(at, at + PIECE_BYTES));
  },
  { limitMs: 100, baseline: () => longLine.toString() },
);

const noise = "warning: retrying request\n".repeat(4);
await measure(
  "standard error of a noisy process, 100,000 pieces",
  () => {
    const output = keepErrorOutput();
    for (let at = 0; at < 100_000; at++) output.append(noise);
    return output.excerpt();
  },
  { limitMs: 50 },
);

const delta = JSON.stringify({ type: "step_update", step_type: "agent_response", text_delta: "夜" });
await measure(
  "an answer in 100,000 pieces",
  () => {
    let accumulator = createCliTurnAccumulator();
    // Each line gives back the accumulator for the next; dropping it would lose the text so far.
    for (let at = 0; at < 100_000; at++) accumulator = applyCliLine(accumulator, delta).accumulator;
    return accumulator.text.length;
  },
  { limitMs: 500 },
);
