#!/usr/bin/env node
// Stands in for the command-line agent. COMMAND_LINE_AGENT_SCRIPT names a JSON file that says how it behaves; what it
// was asked is written beside that file. It knows nothing of the system but its command line, its pipes and its home.
const { spawn } = require("node:child_process");
const { appendFileSync, closeSync, existsSync, mkdirSync, openSync, readdirSync, readFileSync } = require("node:fs");
const { homedir } = require("node:os");
const { join } = require("node:path");
const { createInterface } = require("node:readline");
const { setTimeout: pause } = require("node:timers/promises");

const scriptFile = process.env.COMMAND_LINE_AGENT_SCRIPT;
/**
 * Read afresh on each call, so a script that is replaced while this process runs counts from the
 * next turn on.
 */
const script = () => JSON.parse(readFileSync(scriptFile, "utf8"));
const nothing = () => undefined;
/**
 * One JSON object a line, with the process id so that entries of processes running side by side
 * can be told apart. The write is synchronous, so an entry is in the file even when `process.exit`
 * follows at once.
 */
const log = (entry) => appendFileSync(`${scriptFile}.log`, `${JSON.stringify({ pid: process.pid, ...entry })}\n`);
const send = (event) => process.stdout.write(`${JSON.stringify(event)}\n`);

const args = process.argv.slice(2);
/**
 * The value is the argument right after the name: `--model x` gives "x". It is undefined when the
 * flag is absent or stands last.
 */
const flag = (name) => (args.includes(name) ? args[args.indexOf(name) + 1] : undefined);
const agentHome = join(homedir(), ".gemini");

log({ event: "start", args, home: process.env.HOME, cwd: process.cwd(), cwdEntries: readdirSync(process.cwd()) });
if (args[0] === "models") runShortly(script().models);
else if (args[0] === "-p") runShortly(script().login);
else serveTurns();

/** Like a program that reads its input to the end before it answers. */
function runShortly({ stdout = "", stderr = "", exitCode = 0, isSilent = false }) {
  // A stream that nobody reads never reports its end, hence `resume`. The answer waits until the
  // caller closes the input.
  process.stdin.resume().on("end", () => {
    // The timer keeps the event loop alive, so the process neither answers nor exits until it is
    // killed.
    if (isSilent) return setInterval(nothing, 1000);
    process.stdout.write(stdout);
    process.stderr.write(stderr);
    // Setting the code instead of calling `process.exit` lets both outputs drain before the
    // process ends by itself.
    process.exitCode = exitCode;
  });
}

function serveTurns() {
  const bridge = startBridge();
  if (bridge) writeAgentLog();
  const tools = bridge ? bridge.listTools() : Promise.resolve([]);
  const { early } = script();
  if (early) process.stderr.write(early);
  // A chain of promises that keeps the output in order: the init event waits for the tool list,
  // and each input line hangs its turn behind the one before. Lines that arrive early are logged
  // at once but answered later, one at a time.
  let work = tools.then((list) => {
    send({ event: "init", init: { tools: list, permission_mode: "default", model: flag("--model") } });
  });
  createInterface({ input: process.stdin })
    .on("line", (line) => {
      log({ event: "line", line });
      // The reply is picked when the turn begins, not when its line arrives. Without a bridge,
      // `withoutTools` wins if the script has it, and then no numbered reply is used up.
      work = work.then(() => answer((!bridge && script().withoutTools) || nextReply(), bridge));
    })
    .on("close", () => {
      // Closing the input ends the process even while a turn is paused or silent; what that turn
      // had left to say is dropped.
      log({ event: "end" });
      bridge?.end();
      process.exit(0);
    });
}

/** Each reply is given once, whichever process asks for it. The last one stays. */
function nextReply() {
  const { replies } = script();
  // Stops before the last reply, which needs no claim. With replies A, B and C the first turn gets
  // A, the second B, and all later ones C.
  for (let index = 0; index < replies.length - 1; index++) {
    try {
      // The "wx" flag creates the file or fails if it exists, in one step, so two processes can't
      // both claim the same reply. The files stay behind as the record of what was given.
      closeSync(openSync(`${scriptFile}.reply-${index}`, "wx"));
      return replies[index];
    } catch {
      // Given already.
    }
  }
  return replies.at(-1);
}

async function answer(steps, bridge) {
  let text = "";
  let result = {};
  // Counts tool steps only. The ACTIVE event and the DONE or ERROR event of one tool share an
  // index, which is how they can be paired.
  let stepIndex = 0;
  const sendStep = (step) => send({ event: "step_update", step_update: step });
  for (const step of steps) {
    if (step.text) {
      text += step.text;
      sendStep({ step_type: "agent_response", text_delta: step.text });
    }
    // Needs a bridge, since `request` is called on it unchecked.
    if (step.call) {
      const parameters = { ServerName: "novel-writing", ToolName: step.call, Arguments: step.arguments ?? {} };
      const base = { step_type: "tool", step_index: ++stepIndex, tool_name: "call_mcp_tool" };
      const tool_info = { name: "call_mcp_tool", parameters };
      sendStep({ ...base, state: "ACTIVE", tool_info });
      const reply = await bridge.request("tools/call", { name: step.call, arguments: parameters.Arguments });
      log({ event: "tool", name: step.call, reply });
      // Takes the text of the first content block alone; a reply without one counts as an empty
      // output.
      const output = reply.result?.content?.[0]?.text ?? "";
      if (reply.result?.isError) sendStep({ ...base, state: "ERROR", tool_info: { ...tool_info, error: output } });
      else sendStep({ ...base, state: "DONE", tool_info: { ...tool_info, output } });
    }
    if (step.ownTool) {
      const base = { step_type: "tool", step_index: ++stepIndex, tool_name: step.ownTool };
      sendStep({ ...base, state: "ACTIVE" });
      const tool_info = { name: step.ownTool, ...(step.error ? { error: step.error } : { output: "" }) };
      sendStep({ ...base, state: step.error ? "ERROR" : "DONE", tool_info });
    }
    if (step.usage) sendStep({ step_type: "planning", state: "DONE", usage: step.usage });
    if (step.raw !== undefined) process.stdout.write(step.raw);
    if (step.stderr) process.stderr.write(step.stderr);
    if (step.pauseMs) await pause(step.pauseMs);
    // Compared with undefined because 0 is an exit code too.
    if (step.exit !== undefined) {
      // What was said has to leave the pipes first.
      await pause(50);
      process.exit(step.exit);
    }
    // This promise never settles, so the turn sends no result, and later turns, chained behind it,
    // go unanswered as well.
    if (step.isSilent) await new Promise(nothing);
    if (step.result) result = step.result;
  }
  // The scripted result is spread last and wins: `{ status: "X" }` changes the status but keeps
  // the text gathered from the steps. If several steps carry a result, the last one counts.
  send({ event: "result", result: { status: "SUCCESS", response: text, conversation_id: "c-1", ...result } });
}

/** The tool server that the settings in this home name, spoken to one JSON-RPC message a line. */
function startBridge() {
  const settingsFile = join(agentHome, "config", "mcp_config.json");
  if (!existsSync(settingsFile)) return undefined;
  const server = JSON.parse(readFileSync(settingsFile, "utf8")).mcpServers?.["novel-writing"];
  // Without settings or without this server there is no bridge, and the process then reports an
  // empty tool list.
  if (!server) return undefined;
  const child = spawn(server.command, server.args ?? [], {
    env: { ...process.env, ...server.env },
    stdio: ["pipe", "pipe", "inherit"],
  });
  // Writing to a child that has gone raises an error on this stream, which would end the process
  // if nobody listened.
  child.stdin.on("error", nothing);
  // Requests without an answer yet, by id. A message whose id is not in here, such as a
  // notification, is ignored.
  const waiting = new Map();
  createInterface({ input: child.stdout }).on("line", (line) => {
    const message = JSON.parse(line);
    waiting.get(message.id)?.(message);
    waiting.delete(message.id);
  });
  // Open requests are resolved with an error, not rejected, so the turn that awaits one goes on.
  child.on("close", () => {
    for (const settle of waiting.values()) settle({ error: { message: "tool server ended" } });
  });
  let lastId = 0;
  const write = (message) => child.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
  const request = (method, params = {}) =>
    new Promise((resolve) => {
      const id = ++lastId;
      waiting.set(id, resolve);
      write({ id, method, params });
    });
  return {
    request,
    end: () => child.stdin.end(),
    // The order is that of the protocol: `initialize` has to be answered before the `initialized`
    // notification and the tool list. That notification carries no id, so nothing waits for it.
    async listTools() {
      await request("server/discover");
      const clientInfo = { name: "agy", version: "1" };
      await request("initialize", { protocolVersion: "2025-06-18", capabilities: {}, clientInfo });
      write({ method: "notifications/initialized" });
      const { result } = await request("tools/list");
      log({ event: "tools", names: (result?.tools ?? []).map(({ name }) => name) });
      return result?.tools ?? [];
    },
  };
}

/** Says whether the agent that was named on the command line was found. */
function writeAgentLog() {
  const name = flag("--agent");
  const folder = join(agentHome, "antigravity-cli");
  mkdirSync(folder, { recursive: true });
  // For `--agent a` this looks for `config/agents/a/agent.md` in the agent's home. Without the
  // flag the name is undefined and the log quotes an empty one.
  const isFound = name && existsSync(join(agentHome, "config", "agents", name, "agent.md"));
  const lines = isFound
    ? [
        "conversation_manager.go:12] Starting new conversation (agent=true)",
        "server.go:34] Creating new cascade trajectory (agentScript=true)",
      ]
    : [`Agent "${name ?? ""}" not found, falling back to default`];
  appendFileSync(join(folder, "cli.log"), `${lines.join("\n")}\n`);
}
