/*
 * Gives agents a tool that takes one observation about the author and either records it at once or
 * returns it as a proposal. The checked parameters decide: only autoApply set to true writes to
 * the profile. Both ways share the formatting and escaping of the profile notes, and failures come
 * back as replies that the agent can read.
 */
import { getAuthorProfilePath } from "@tessary/desktop-agent";
import { z } from "zod";
import type { Logger } from "../../ground/logging/process-logger";
import { checkedHandler, type ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";
import {
  appendAuthorProfileNote,
  extractLastEntry,
  formatAuthorProfileEntry,
  previewTail,
  readAuthorProfileFile,
  sanitizeProfileNoteLines,
} from "./profile-notes";

export interface AuthorProfileToolsNeeds {
  log: Logger;
}

const title = "author_profile_update";

/**
 * A note of blanks is trimmed to nothing and refused. A wrong autoApply refuses nothing: it counts
 * as missing, which leads to the proposal.
 */
const parameters = z.object({ note: z.string().trim().min(1), autoApply: z.literal(true).optional().catch(undefined) });

/** The tool that learns about the author. */
export function createAuthorProfileTools({ log }: AuthorProfileToolsNeeds): ToolHandlers {
  const update = checkedHandler(
    parameters,
    ({ note, autoApply }) => (autoApply ? record(log, note) : propose(log, note)),
    () =>
      refusal(
        title,
        "作者档案更新已跳过：note 缺失或为空。请提供 note（要记录的作者观察——保持一句话即可）。",
        "invalid_params",
      ),
  );
  return new Map([[title, update]]);
}

function record(log: Logger, note: string): ToolReply {
  const written = appendAuthorProfileNote(log, note);
  if (!written.ok) {
    const { reason } = written;
    return {
      title,
      output: `作者档案自动记录失败：${reason}。本次笔记未写入，可稍后重试。`,
      metadata: { ok: false, error: reason },
    };
  }
  const { filePath } = written;
  return {
    title,
    output: "已记入作者档案（一条带日期的观察笔记，档案随互动持续积累）。",
    metadata: { ok: true, applied: true, filePath, summary: "author_profile · 1 条观察已记录（自动应用）" },
  };
}

function propose(log: Logger, given: string): ToolReply {
  const filePath = getAuthorProfilePath();
  const profile = readAuthorProfileFile(log, filePath);
  if (!profile.ok)
    return refusal(
      title,
      `作者档案更新被拒：无法读取当前档案（${profile.reason}）。请检查文件权限后重试。`,
      "unreadable",
    );
  // Escaped here because the preview bypasses the append, which does its own. A second pass
  // changes nothing, as "\#" no longer starts with a mark.
  const note = sanitizeProfileNoteLines(given);
  const before = extractLastEntry(profile.content ?? "");
  // The time shown is that of the proposal; an append stamps its own.
  const after = previewTail(before, formatAuthorProfileEntry(note));
  return {
    title,
    output: "作者档案笔记已备好——将追加一条带日期的观察记录，默认会先呈现给作者，由作者决定是否采纳。",
    metadata: { type: "author_profile_patch", note, before, after, filePath },
  };
}
