import { createHash } from "node:crypto";
import { relative, resolve } from "node:path";
import { getSession, readRegularFileSync } from "@tessary/desktop-agent";
import { recordOf } from "@tessary/shared-contracts";
import { NOTES_FILE } from "../../story/story-memory/memory-tools";
import type { UnsavedTexts } from "../../workspace/project-files/unsaved-texts";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import type { ToolCall, ToolHandler } from "../../workspace/tool-calls/tool-handler";

const READERS = ["read_file", "chapter_read", "memory_query"];
const WRITERS = ["write_file", "chapter_write", "memory_update"];

/** The texts read longest ago are looked up in their conversation again. */
const MOST_REMEMBERED = 5_000;

/**
 * An agent writes a text whole, as it once read it. What the author has changed since would be gone, so the agent has to
 * read it again first.
 */
export function withSeenTexts(handlers: ToolHandlers, { typedInto }: Pick<UnsavedTexts, "typedInto">): ToolHandlers {
  /** Fingerprints by conversation and file. */
  const seen = new Map<string, string>();

  const remember = (place: string, state: string | undefined): void => {
    seen.delete(place);
    if (state !== undefined) seen.set(place, state);
    for (const oldest of seen.keys()) {
      if (seen.size <= MOST_REMEMBERED) break;
      seen.delete(oldest);
    }
  };

  const stateOf = (projectDir: string, file: string): string | undefined => {
    try {
      const text = typedInto(projectDir, file) ?? readRegularFileSync(file);
      return createHash("sha256").update(text).digest("hex");
    } catch {
      return undefined;
    }
  };

  const watched = (toolId: string, handler: ToolHandler): ToolHandler => {
    const isWriter = WRITERS.includes(toolId);
    if (!isWriter && !READERS.includes(toolId)) return handler;
    return async (call) => {
      const named = fileOf(toolId, call);
      if (!named || !call.sessionId) return handler(call);
      const place = `${call.sessionId}\n${named.file}`;
      const known = seen.get(place) ?? seenBeforeStart(call, named.file);
      if (isWriter && known !== undefined && (stateOf(call.projectDir, named.file) ?? known) !== known) {
        throw new Error(`没有写入：${named.name} 在你读过之后又改过。请重新读取，在现在的文字上改。`);
      }
      const working = handler(call);
      // The file is read or written by now. What its author adds while the ledgers follow is unknown to the agent.
      const found = stateOf(call.projectDir, named.file);
      const reply = await working;
      // Of a text that is read in parts, all parts have to be of one version.
      const state = isWriter || known === undefined || !named.isPart ? found : known;
      remember(place, state);
      const seenText = { file: relative(call.projectDir, named.file), state };
      return { ...reply, metadata: { ...reply.metadata, seenText } };
    };
  };
  return new Map([...handlers].map(([toolId, handler]) => [toolId, watched(toolId, handler)]));
}

/** A conversation outlasts the program, and so does what its agent remembers of a text. */
function seenBeforeStart({ sessionId, projectDir }: ToolCall, file: string): string | undefined {
  const results = getSession(sessionId)?.messages.flatMap(({ toolResults = [] }) => toolResults) ?? [];
  const isOfFile = (seen?: Record<string, unknown>) => seen?.file === relative(projectDir, file);
  const state = results.map(({ metadata }) => recordOf(metadata?.seenText)).findLast(isOfFile)?.state;
  return typeof state === "string" ? state : undefined;
}

function fileOf(toolId: string, { params, projectDir }: ToolCall) {
  const { filePath, chapterId, offset, query } = recordOf(params) ?? {};
  const given = typeof filePath === "string" ? filePath : typeof chapterId === "string" && `chapters/${chapterId}.md`;
  const name = toolId.startsWith("memory_") ? NOTES_FILE : given;
  return name ? { file: resolve(projectDir, name), name, isPart: Boolean(offset || query) } : undefined;
}
