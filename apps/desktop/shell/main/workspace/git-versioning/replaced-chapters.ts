import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { stateOf } from "./prepare-files";

/** The chapters that stand there with another text once the work is done, by the names of their files. */
export async function chaptersReplacedBy<Result>(
  projectDir: string,
  work: () => Promise<Result>,
): Promise<{ result: Result; chapterIds: string[] }> {
  const before = await chapterStates(projectDir);
  const result = await work();
  const changed = [...(await chapterStates(projectDir))].filter(([id, state]) => before.get(id) !== state);
  return { result, chapterIds: changed.map(([id]) => id) };
}

async function chapterStates(projectDir: string): Promise<Map<string, string>> {
  const folder = join(projectDir, "chapters");
  // A project without the folder has no chapters.
  const names = await readdir(folder).catch((): string[] => []);
  const chapters = names.filter((name) => name.endsWith(".md"));
  return new Map(chapters.map((name) => [name.slice(0, -".md".length), stateOf(join(folder, name))]));
}
