/*
 * Starts real Node processes that share one folder name and follows through their output how they
 * take turns. Each child prints "begun" when its turn comes and holds it until its stdin receives
 * data, so the test decides when a turn ends.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { resolve } from "node:path";
import { expect, test } from "vitest";

/**
 * The process id keeps the name apart from that of another run at the same time.
 */
const folder = `test of ${process.pid}`;
/** Says when its turn has come, and ends it when it is told to. */
const script = `
  import { inTurn } from ${JSON.stringify(`file://${resolve("scripts/setup/in-turn.mjs")}`)};
  await inTurn(async () => {
    console.log("begun");
    await new Promise((resolve) => process.stdin.once("data", resolve));
    console.log("done");
  }, ${JSON.stringify(folder)});
  process.stdin.destroy();
`;

function start() {
  const child = spawn(process.execPath, ["--input-type=module", "-e", script], { stdio: ["pipe", "pipe", "inherit"] });
  let said = "";
  child.stdout.setEncoding("utf8").on("data", (text: string) => {
    said += text;
  });
  return { child, said: () => said };
}

test("starts from one folder prepare it one after the other, and none waits for one that was killed", async () => {
  const first = start();
  await expect.poll(first.said).toBe("begun\n");
  const second = start();
  await expect.poll(second.said).toContain("Waiting");
  first.child.stdin.write("end\n");
  await expect.poll(second.said).toContain("begun");
  expect(first.said()).toContain("done");

  const third = start();
  await expect.poll(third.said).toContain("Waiting");
  // SIGKILL leaves the holder no chance to give up its turn, so "done" is never printed.
  second.child.kill("SIGKILL");
  await expect.poll(third.said).toContain("begun");
  third.child.stdin.write("end\n");
  expect(await once(third.child, "exit")).toEqual([0, null]);
});
