import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { openFolder } from "../../workspace/project-files/folder-walk";
import { type FileToolCall, type FileToolReply, resolveInProject, textParameter } from "./tool-call";

/** Names the files of a folder, and those of its folders when `recursive` is true. Folders end in "/". */
export function listFilesHandler(call: FileToolCall): FileToolReply {
  const { params, projectDir } = call;
  const dirPath = params.dirPath === undefined ? "." : textParameter(call, "dirPath");
  const start = resolveInProject(projectDir, dirPath);
  if (!existsSync(start)) throw new Error(`未找到目录：${dirPath}`);
  if (!statSync(start).isDirectory()) throw new Error(`不是目录：${dirPath}`);

  const names: string[] = [];
  let skipped = 0;
  const visit = (dir: string, prefix: string) => {
    const folder = openFolder(projectDir, dir);
    skipped += folder.skipped;
    for (const entry of folder.entries) {
      const name = prefix + entry.name;
      if (!entry.isDirectory()) {
        names.push(name);
        continue;
      }
      names.push(`${name}/`);
      if (params.recursive !== true) continue;
      try {
        visit(join(dir, entry.name), `${name}/`);
      } catch {
        skipped++;
      }
    }
  };
  try {
    visit(start, dirPath === "." ? "" : `${dirPath}/`);
  } catch (error) {
    throw new Error(`目录读不动：${dirPath}（${(error as Error).message}）`);
  }
  return { title: `list: ${dirPath}`, output: names.join("\n"), metadata: { count: names.length, skipped } };
}
