/*
 * Builds the handlers through which agents read and replace a project's free-form notes and read
 * its skill texts. Each handler takes its folder from the call's `projectDir` and checks the path
 * against the project before it reads or writes. Nothing is cached, so each call sees what is on
 * disk at that moment. Only the update writes, and only it needs `toolEvents`.
 */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync, decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import { z } from "zod";
import type { ToolEvents } from "../../ground/channels/tool-events";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";
import { BRIMEL_DIR, snapshotToLocalHistory } from "../../workspace/local-history/local-history";
import { checkedHandler, type ToolHandlers, textParameter } from "../../workspace/tool-calls/checked-handler";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";

export interface MemoryToolsNeeds {
  toolEvents: Pick<ToolEvents, "notifyUI">;
}

/** What agents note about the story, in their own words. The records that the system keeps lie in "memory". */
export const NOTES_FILE = "story-memory.yaml";

/** The tools on the project's notes. */
export function createMemoryTools(needs: MemoryToolsNeeds): ToolHandlers {
  return new Map([
    ["memory_query", queryHandler],
    [
      "memory_update",
      checkedHandler(z.object({ content: textParameter("content") }), ({ content }, { projectDir }) =>
        replaceNotes(needs.toolEvents, projectDir, content),
      ),
    ],
    ["skill", skillHandler],
  ]);
}

function notesFile(projectDir: string): string {
  const file = join(projectDir, NOTES_FILE);
  assertWithinProject(projectDir, file);
  return file;
}

/**
 * A query of the wrong type counts as no query, so the call answers with all the notes instead of
 * failing.
 */
const queryParameters = z.object({ query: z.string().optional().catch(undefined) });

const queryHandler = checkedHandler(queryParameters, ({ query }, { projectDir }): ToolReply => {
  const title = "memory_query";
  const file = notesFile(projectDir);
  if (!existsSync(file)) return { title, output: "未找到故事记忆文件（story-memory.yaml）。" };
  const notes = decodeFileToUtf8(readRegularFileSync(file));
  // An empty query lands here too. The reply then carries no count.
  if (!query) return { title, output: notes };
  // Each line is matched alone, so an entry that spans several lines comes back only with those
  // lines that hold the query.
  const lines = notes.split("\n").filter((line) => line.toLowerCase().includes(query.toLowerCase()));
  return {
    title: `${title}: ${query}`,
    output: lines.length > 0 ? lines.join("\n") : `未找到与「${query}」相关的记忆条目。`,
    metadata: { count: lines.length },
  };
});

function replaceNotes({ notifyUI }: Pick<ToolEvents, "notifyUI">, projectPath: string, content: string): ToolReply {
  const file = notesFile(projectPath);
  assertProjectFolder(projectPath);
  // The snapshot has to come before the write, because afterwards the old text is gone from the
  // file.
  snapshotToLocalHistory(projectPath, file);
  atomicWriteFileSync(file, content);
  // Told only after the write, so a write that throws announces nothing.
  notifyUI({ type: "memory:changed", projectPath });
  notifyUI({ type: "file:changed", projectPath, path: NOTES_FILE });
  return { title: "memory_update", output: `故事记忆已更新（${content.length} 字符）。` };
}

const skillHandler = checkedHandler(
  z.object({ name: textParameter("name") }),
  ({ name }, { projectDir }): ToolReply => {
    const title = "skill";
    const folder = join(projectDir, BRIMEL_DIR, "skills");
    assertWithinProject(projectDir, folder);
    if (!existsSync(folder)) return { title, output: `未找到技能「${name}」。当前没有可用技能。` };
    const files = readdirSync(folder).filter((file) => file.endsWith(".md"));
    const nameOf = (file: string) => file.replace(".md", "");
    // The name is compared with the listed files and never joined to a path, so a name such as
    // "../x" simply finds nothing.
    const found = files.find((file) => nameOf(file) === name);
    if (found === undefined) {
      return { title, output: `未找到技能「${name}」。可用技能：${files.map(nameOf).join(", ") || "无"}` };
    }
    const path = join(folder, found);
    // The check on the folder does not cover this: a link inside it may lead out of the project.
    assertWithinProject(projectDir, path);
    return { title: `${title}: ${name}`, output: decodeFileToUtf8(readRegularFileSync(path)) };
  },
);
