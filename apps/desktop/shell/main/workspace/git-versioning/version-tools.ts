/*
 * Offers the agent four tools on a project's versions: status, log, commit and diff. A call first
 * passes the check that the project has a repository, then the check of its parameters, and only
 * then reaches the versioning. Status and diff read the same rows and share one way of listing
 * them; commit alone takes the project lock.
 */
import type { StatusRow } from "isomorphic-git";
import { z } from "zod";
import { withProjectLock } from "../project-document/project-lock";
import { checkedHandler, type ToolHandlers, textParameter } from "../tool-calls/checked-handler";
import type { ToolHandler, ToolReply } from "../tool-calls/tool-handler";
import { refusal } from "../tool-calls/tool-replies";
import type { GitVersioning } from "./git-versioning";
import { isChanged } from "./stage-changes";

export interface VersionToolsNeeds {
  gitVersioning: Pick<GitVersioning, "isGitRepo" | "createNode" | "filesOfWork" | "listLatestCommits">;
}

/**
 * Signs a version when the call names no author.
 */
const AGENT = { name: "Tessary Agent", email: "agent@tessary.local" };
const DEFAULT_DEPTH = 20;
const SHOWN_ID_CHARS = 7;

const shortId = (oid: string) => oid.slice(0, SHOWN_ID_CHARS);

/** The tools on the project's versions. */
export function createVersionTools({ gitVersioning }: VersionToolsNeeds): ToolHandlers {
  // The reply shows the shortened id to be read, while the metadata carries the whole one for
  // further use.
  const commitHandler = checkedHandler(commitParameters, async ({ message, author }, { projectDir }) => {
    const { oid } = await withProjectLock(projectDir, () =>
      gitVersioning.createNode(projectDir, message, undefined, author),
    );
    return { title: "git_commit", output: `已保存版本节点：${shortId(oid)} —— ${message}`, metadata: { oid } };
  });
  const statusHandler = checkedHandler(z.unknown(), async (_, { projectDir }): Promise<ToolReply> => {
    const files = await gitVersioning.filesOfWork(projectDir);
    return listing("git_status", files.filter(isChanged), "工作区干净，没有待提交的改动。");
  });

  /** A path begins at the root of the repository. */
  const diffHandler = checkedHandler(
    z.object({ filepath: textParameter("filepath").optional() }),
    async ({ filepath }, { projectDir }): Promise<ToolReply> => {
      const files = await gitVersioning.filesOfWork(projectDir);
      // The path must match exactly: a folder, or a file without a row, gives an empty list and
      // thus the answer that nothing changed.
      const wanted = filepath ? files.filter(([path]) => path === filepath) : files.filter(isChanged);
      return listing("git_diff", wanted, "没有变更。");
    },
  );

  // Depth never makes a call fail: 0, 2.5, a word or nothing at all become 20.
  const logHandler = checkedHandler(
    z.object({ depth: z.int().min(1).catch(DEFAULT_DEPTH) }),
    async ({ depth }, { projectDir }): Promise<ToolReply> => {
      const commits = await gitVersioning.listLatestCommits(projectDir, depth);
      const lines = commits.map(({ oid, message, author }) => {
        const [firstLine] = message.split("\n", 1);
        return `${shortId(oid)} ${firstLine} (${author})`;
      });
      return { title: "git_log", output: lines.join("\n"), metadata: { count: lines.length } };
    },
  );
  const tools: [toolId: string, handler: ToolHandler][] = [
    ["git_status", statusHandler],
    ["git_log", logHandler],
    ["git_commit", commitHandler],
    ["git_diff", diffHandler],
  ];
  // The repository is looked for anew at each call, so the tools begin to work as soon as
  // versioning is turned on. It comes before the parameters are checked: without a repository,
  // even a commit without a message gets this refusal.
  return new Map(
    tools.map(([toolId, handler]): [string, ToolHandler] => [
      toolId,
      async (call) =>
        (await gitVersioning.isGitRepo(call.projectDir)) ? handler(call) : refusal(toolId, NO_VERSIONS, "no_versions"),
    ]),
  );
}

const NO_VERSIONS = "项目还没有开启版本管理。作者可以在时间线页开启，你没有开启它的工具。";

/**
 * The default stands in for a missing author as a whole. An author with a name but no email is
 * refused, not filled up.
 */
const commitParameters = z.object({
  message: textParameter("message"),
  author: z
    .object(
      { name: textParameter("author.name"), email: textParameter("author.email") },
      { error: "author must be an object" },
    )
    .default(AGENT),
});

/**
 * No rows join to an empty string, which gives way to the text for nothing, with a count of 0.
 */
function listing(title: string, files: readonly StatusRow[], nothing: string): ToolReply {
  const lines = files.map(
    ([path, inCommit, inFolder, inIndex]) => `${path} [H:${inCommit} W:${inFolder} S:${inIndex}]`,
  );
  return { title, output: lines.join("\n") || nothing, metadata: { count: lines.length } };
}
