/*
 * Turns a folder named by a model into a list of names, one per line. The path is resolved within
 * the project and checked, then walked depth first, each folder standing before its own contents.
 * A folder further down that cannot be opened adds to `skipped` and the walk goes on, whereas a
 * failure at the starting folder ends the call with an error.
 */
import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { openFolder } from "../../workspace/project-files/folder-walk";
import { checkedHandler, textParameter } from "../../workspace/tool-calls/checked-handler";
import { latestWithinBounds } from "../../workspace/tool-calls/tool-replies";
import { type FileToolReply, resolveInProject } from "./tool-call";

const parameters = z.object({
  dirPath: textParameter("dirPath").default("."),
  recursive: z.literal(true).optional().catch(undefined),
});

/** Names the files of a folder, and those of its folders when `recursive` is true. Folders end in "/". */
export const listFilesHandler = checkedHandler(parameters, ({ dirPath, recursive }, { projectDir }): FileToolReply => {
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
      if (!recursive) continue;
      try {
        visit(join(dir, entry.name), `${name}/`);
      } catch {
        skipped++;
      }
    }
  };
  try {
    // Names begin with dirPath, so they can be given back as paths: "notes" yields "notes/a.md",
    // while "." adds no prefix.
    visit(start, dirPath === "." ? "" : `${dirPath}/`);
  } catch (error) {
    throw new Error(`目录读不动：${dirPath}（${(error as Error).message}）`);
  }
  const output = latestWithinBounds(names, (kept) => kept.join("\n"), "可传 dirPath 只看一个文件夹。");
  // `count` is taken from the full list, whatever the bounds leave of the output.
  return { title: `list: ${dirPath}`, output, metadata: { count: names.length, skipped } };
});
