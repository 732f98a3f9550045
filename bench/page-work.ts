import { cpSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { CDPSession } from "playwright-core";
import { startBuiltApplication, temporaryHome } from "../tests/support/built-application";
import { record } from "./measure";

const { default: buildWhatChanged } = await import(pathToFileURL(resolve("scripts/build/build-what-changed.mjs")).href);

/** A home folder, and in it the one for a project that `openInWindow` is to show. */
export function homeForProject(title: string) {
  const home = temporaryHome();
  return { home, folder: join(home, "Documents", "Tessary", title), title };
}

export interface OpenedProject {
  home: string;
  folder: string;
  title: string;
}

/**
 * The built application with this project open, and a way to measure what its page does. `answers` are members of the desktop
 * API, as source, that answer in place of the main process.
 */
export async function openInWindow({ home, folder, title }: OpenedProject, answers?: string) {
  buildWhatChanged();
  const { page, kill } = await startBuiltApplication({
    home,
    ...(answers && { buildDir: pagesWithAnswers(home, answers) }),
  });
  await page.evaluate(
    async ([name = "", localFingerprint = ""]) => {
      await window.brimelDesktop.ensureProjectRegistration({ name, type: "novel", localFingerprint });
    },
    [title, folder],
  );
  await page.reload();
  const measureWork = measurePageWork(await page.context().newCDPSession(page));
  const card = page.getByRole("button", { name: new RegExp(title) }).first();
  await card.waitFor();
  await measureWork("the project opened", 100, async () => {
    await card.click();
    await page.getByRole("contentinfo").waitFor();
    await page.getByText("3,000", { exact: true }).first().waitFor();
  });
  return { page, kill, measureWork };
}

function pagesWithAnswers(home: string, answers: string): string {
  const built = resolve("apps/desktop/dist");
  const buildDir = join(home, "application");
  cpSync(join(built, "renderer"), join(buildDir, "renderer"), { recursive: true });
  mkdirSync(join(buildDir, "page-bridge"));
  const bridge = readFileSync(join(built, "page-bridge", "page-bridge.js"), "utf8")
    .trim()
    .replace(/;$/, "");
  const file = join(buildDir, "page-bridge", "page-bridge.js");
  writeFileSync(file, `(wire) => ({ ...(${bridge})(wire), ${answers} })`);
  return buildDir;
}

interface Task {
  name: string;
  pid: number;
  tid: number;
  /** Processor time, in microseconds. */
  tdur?: number;
  args?: { name?: string };
}

/**
 * Records the longest time for which the page answered nobody. It is processor time: what other programs do meanwhile does
 * not count. The row's name tells how much it took in all, for each of the steps.
 */
function measurePageWork(devTools: CDPSession) {
  const traced = async (work: () => Promise<unknown>) => {
    const events: Task[] = [];
    const collect = ({ value }: { value: object[] }) => events.push(...(value as Task[]));
    devTools.on("Tracing.dataCollected", collect);
    await devTools.send("Tracing.start", {
      transferMode: "ReportEvents",
      categories: "disabled-by-default-devtools.timeline",
    });
    await work();
    const isComplete = new Promise((resolve) => devTools.once("Tracing.tracingComplete", resolve));
    await devTools.send("Tracing.end");
    await isComplete;
    devTools.off("Tracing.dataCollected", collect);
    const pages = events.filter(({ name, args }) => name === "thread_name" && args?.name === "CrRendererMain");
    return events
      .filter(({ name, pid, tid }) => name === "RunTask" && pages.some((page) => page.pid === pid && page.tid === tid))
      .map(({ tdur = 0 }) => tdur / 1_000);
  };
  const sum = (times: readonly number[]) => times.reduce((total, time) => total + time, 0);
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  /** What was begun before must not count, and what follows later must. */
  const settled = async () => {
    for (let round = 0; round < 100; round++) if (sum(await traced(() => pause(150))) < 5) return;
  };

  /** What can be repeated is: one garbage collection more or less would decide. The median counts. */
  return async (
    name: string,
    limitMs: number | undefined,
    work: () => Promise<unknown>,
    steps = 1,
    rounds = 1,
  ): Promise<void> => {
    const found: { longest: number; inAll: number }[] = [];
    for (let round = 0; round < rounds; round++) {
      await settled();
      const tasks = await traced(async () => {
        await work();
        await pause(500);
      });
      found.push({ longest: Math.max(0, ...tasks), inAll: sum(tasks) / steps });
    }
    const median = found.sort((one, other) => one.longest - other.longest)[Math.floor(rounds / 2)];
    const inAll = `${median?.inAll.toFixed(0)} ms${steps > 1 ? " a step" : " in all"}`;
    record({ name: `${name} (${inAll})`, took: median?.longest ?? 0, ...(limitMs && { limitMs }) });
  };
}
