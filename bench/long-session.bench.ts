/*
 * Looks for memory that grows with use, in the main process and in the page of the built
 * application. Rounds of identical work (writing chapters, opening and closing files, sending
 * messages) run against a local model server, and the heaps after the first and the last round are
 * compared. The first round is the starting point because it also fills caches and loads code. The
 * page is asked through the driver's session, the main process through its inspector port.
 */
import { rmSync } from "node:fs";
import { createServer } from "node:net";
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { WebSocket } from "undici";
import { setPromptsBaseDir } from "../packages/desktop-agent/src/model-calls/agent-prompts";
import { startBuiltApplication, temporaryHome } from "../tests/support/built-application";
import { ACCEPTED, PLAN_PASSES, playChapterRoles } from "../tests/support/chapter-roles";
import { startModelServer } from "../tests/support/model-server";
import { openProject } from "../tests/support/project-in-window";
import { makeSampleProject } from "../tests/support/sample-project";
import { storeModelKey } from "../tests/support/stored-model-key";
import { record } from "./measure";

// A window that stays open for months: after more of the same work both processes hold what they held after the first round.
const ROUNDS = 3;
const CHAPTERS_A_ROUND = 2;
const FILES_A_ROUND = 20;
const MESSAGES_A_ROUND = 10;
/** The engine goes on compiling what is used often, and that settles. One record for each run would be ten times as much. */
const GROWTH_LIMIT_MB = 5;

/**
 * The build has to be done before the application starts, since that runs the built files.
 * Importing by URL lets an absolute path work on every platform.
 */
const { default: buildWhatChanged } = await import(pathToFileURL(resolve("scripts/build/build-what-changed.mjs")).href);
buildWhatChanged();
setPromptsBaseDir(resolve("apps/desktop/resources/prompts"));

const home = temporaryHome();
const folder = `${home}/Documents/Tessary/雾江灯谱`;
const document = makeSampleProject({ folder, chapters: FILES_A_ROUND });
/**
 * Keeps just the file name, as this is what is typed into quick open and what names the editor.
 */
const files = document.novel?.chapters.map(({ sections }) => sections[0]?.content_file?.split("/").at(-1) ?? "") ?? [];
const episodes = document.episode_outlines?.slice(-CHAPTERS_A_ROUND).map(({ id }) => id) ?? [];
const server = await startModelServer();
const roles = await playChapterRoles(server);
storeModelKey(home, server);

/**
 * Chosen before the start, because the port goes into the environment of the new process and
 * `inspect` needs to know it afterwards.
 */
const inspectorPort = await freePort();
const application = await startBuiltApplication({
  home,
  env: { NODE_OPTIONS: `--inspect=127.0.0.1:${inspectorPort}` },
});
const { page } = application;
await openProject(page, folder);
await page.getByRole("contentinfo").waitFor();
const devTools = await page.context().newCDPSession(page);
const mainProcess = await inspect(inspectorPort);

const heaps: { main: number; page: number }[] = [];
for (let round = 0; round < ROUNDS; round++) {
  await writeChapters();
  await openAndCloseFiles();
  await sendMessages();
  // Each look waits for quiet, and only the first and the last count.
  if (round > 0 && round < ROUNDS - 1) continue;
  heaps.push({ main: await heapOf(mainProcess), page: await heapOf(devTools) });
}
for (const [name, side] of [
  ["main process", "main"],
  ["page", "page"],
] as const) {
  const sizes = heaps.map((heap) => heap[side] / 1024 / 1024);
  // The difference covers two rounds: four finished chapters, two failed ones, 40 files and 20
  // messages. A leak of 1 MB a chapter run would show as 6 MB and exceed the limit.
  const [first = 0, last = 0] = [sizes[0], sizes.at(-1)];
  const grown = `${first.toFixed(0)} MB after the first round`;
  record({
    name: `heap of the ${name} grown in ${ROUNDS} rounds (${grown})`,
    took: last - first,
    limitMB: GROWTH_LIMIT_MB,
  });
}
mainProcess.close();
await application.close();
await server.close();
rmSync(home, { recursive: true, force: true, maxRetries: 5 });

/** The same ones every round, so that the work itself stays as large as it is. The provider fails in one more. */
async function writeChapters(): Promise<void> {
  // The first episode comes once more at the end. At that index, 2 with two episodes, the provider
  // is down from the review on, so the path through a failure is part of every round too.
  for (const [at, episodeId] of [...episodes, episodes[0]].entries()) {
    // Emptied here because the log belongs to this process and would otherwise grow with each run.
    roles.asked.length = 0;
    roles.downFrom = at === episodes.length ? "multi-review-agent" : undefined;
    // Set again for each run, so that every chapter meets the same plan, draft and verdict.
    roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
    roles.replies["draft-writer-agent"] = [JSON.stringify({ title: "靠岸", text: "灯灭了。\n\n船靠了岸。" })];
    roles.replies["route-agent"] = [ACCEPTED];
    const { status, errors } = await page.evaluate(
      ([projectPath = "", episodeId = ""]) => {
        const chapterBrief = { goal: "船靠岸之前把信对上" };
        return window.brimelDesktop.runChapterChain({ projectPath, episodeId, chapterBrief, autonomy: "auto" });
      },
      [folder, episodeId],
    );
    // A run that ends otherwise would make the rounds unequal and the comparison of the heaps
    // worthless, so it stops the benchmark.
    if (status !== (roles.downFrom ? "error" : "completed")) throw new Error(`${status}: ${errors?.join()}`);
  }
  // Without this the provider would still count as down when the messages are sent.
  roles.downFrom = undefined;
}

async function openAndCloseFiles(): Promise<void> {
  for (const name of files) {
    await page.keyboard.press("Control+P");
    await page.keyboard.insertText(name);
    await page.getByRole("option", { name }).click();
    const editor = page.getByRole("textbox", { name });
    await editor.waitFor();
    await page.keyboard.press("Control+W");
    // Waits until the editor has left the document, so that no two files are open at once and the
    // next shortcut meets a settled window.
    await editor.waitFor({ state: "detached" });
  }
}

async function sendMessages(): Promise<void> {
  // Each round talks in a new conversation, so none gets longer than ten messages.
  await page.getByRole("button", { name: "新建对话" }).click();
  const composer = page.getByPlaceholder("向 Agent 提问");
  for (let count = 1; count <= MESSAGES_A_ROUND; count++) {
    await composer.fill(`第${count}盏灯亮了吗？`);
    await composer.press("Enter");
    await page.getByText(`第${count}盏灯亮了吗？`).waitFor();
    // The send button has to be there before the next message goes out, which keeps the messages
    // one after another.
    await page.getByRole("button", { name: "发送" }).waitFor();
  }
}

interface Inspected {
  send(method: "HeapProfiler.collectGarbage" | "HeapProfiler.enable"): Promise<unknown>;
  send(method: "Runtime.getHeapUsage"): Promise<{ usedSize: number }>;
}

/** What still lies there after everything that nobody holds has gone. */
async function heapOf(inspected: Inspected): Promise<number> {
  // What the work leaves to be done in a quiet moment is over by then.
  await new Promise((resolve) => setTimeout(resolve, 3000));
  // Repeated, since a collection can set free through finalizers what only a later one is able to
  // reclaim.
  for (let time = 0; time < 3; time++) await inspected.send("HeapProfiler.collectGarbage");
  return (await inspected.send("Runtime.getHeapUsage")).usedSize;
}

/**
 * Lets the system pick a port by listening on 0, then closes the server so that the application
 * can take it. The number is just a free one at that moment and is meant to be used at once.
 */
async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  await new Promise((resolve) => server.close(resolve));
  return typeof address === "object" && address ? address.port : 0;
}

/**
 * Speaks the DevTools protocol with a Node process: asks its HTTP endpoint for the first target,
 * then sends numbered commands over that target's WebSocket. Returns only when the socket is open,
 * as sending earlier would throw.
 */
async function inspect(port: number): Promise<Inspected & { close(): void }> {
  const [target] = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json();
  const socket = new WebSocket(target.webSocketDebuggerUrl);
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  let last = 0;
  return {
    close: () => socket.close(),
    send: (method: string) =>
      new Promise<never>((resolve) => {
        const id = ++last;
        const hear = ({ data }: { data: string }) => {
          const reply = JSON.parse(data);
          // Events and the answers to other commands arrive on the same socket, and the number
          // tells them apart. The listener goes once its own answer is in, so none pile up.
          if (reply.id !== id) return;
          socket.removeEventListener("message", hear);
          resolve(reply.result as never);
        };
        socket.addEventListener("message", hear);
        socket.send(JSON.stringify({ id, method }));
      }),
  };
}
