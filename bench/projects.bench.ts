import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startApplicationInMemory } from "../tests/support/application-in-memory";
import { makeSampleProject } from "../tests/support/sample-project";
import { measure } from "./measure";

const home = mkdtempSync(join(tmpdir(), "tessary-projects-bench-"));
const { ask, quit } = await startApplicationInMemory(home);

async function makeProject(name: string, chapters: number): Promise<string> {
  const folder = join(home, "Documents", "Tessary", name);
  makeSampleProject({ folder, chapters });
  const { projectId } = await ask("project:ensure-registration", { name, type: "novel", localFingerprint: folder });
  await ask("project:save-meta", folder, { name, projectId });
  return folder;
}

for (let number = 1; number <= 20; number++) await makeProject(`长夜 ${number}`, 150);
await ask("project:list-registered");
await measure("list of 20 unchanged projects of 150 chapters", () => ask("project:list-registered"), { limitMs: 200 });

const folder = await makeProject("长篇", 3_000);
await ask("git:init", folder);
await measure(
  "version of 3,000 chapters of which one changed",
  async () => {
    writeFileSync(join(folder, "chapters", "new.md"), String(Math.random()));
    await ask("git:create-node", folder, "一章");
  },
  { limitMs: 3_000, rounds: 3 },
);

quit();
rmSync(home, { recursive: true });
