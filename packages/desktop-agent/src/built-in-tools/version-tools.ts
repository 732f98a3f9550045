import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";

/** The project's versions. */
export const versionTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "git_status",
    class: "read",
    description: "Show the working tree status of the project git repository.",
    parameters: z.object({}),
  }),
  remoteToolProxy({
    id: "git_log",
    class: "read",
    description: "Show recent git commit history.",
    parameters: z.object({ depth: z.int().min(1).describe("Number of commits to show (default 20)").optional() }),
  }),
  remoteToolProxy({
    id: "git_commit",
    class: "dangerous",
    description:
      "Stage all tracked and untracked changes, then create a git commit. WARNING: this commits everything in the working tree — use git_status first to verify what will be included.",
    parameters: z.object({
      message: z.string().describe("Commit message"),
      author: z
        .object({ name: z.string(), email: z.string() })
        .describe("Commit author (defaults to Tessary Agent)")
        .optional(),
    }),
  }),
  remoteToolProxy({
    id: "git_diff",
    class: "read",
    description: "Show changed files in the working tree.",
    parameters: z.object({ filepath: z.string().describe("Specific file to check (default: all files)").optional() }),
  }),
];
