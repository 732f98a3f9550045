import { formatIdList, isRecord, type ReducedState } from "@tessary/shared-contracts";
import type { z } from "zod";
import {
  type RegisteredProjectNeeds,
  type RegisteredProjectTool,
  registeredProjectTool,
} from "../../workspace/tool-calls/registered-project";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { latestWithinBounds } from "../../workspace/tool-calls/tool-replies";
import type { WorldStore } from "./world-store";

export interface WorldToolNeeds extends RegisteredProjectNeeds {
  worldStore: WorldStore;
}

/** The handler of a tool on a registered project's world state. */
export function worldTool<Schema extends z.ZodType>(
  needs: RegisteredProjectNeeds,
  tool: Omit<RegisteredProjectTool<Schema>, "unregistered">,
): [toolId: string, handler: ToolHandler] {
  return registeredProjectTool(needs, { ...tool, unregistered: "当前项目未注册到数据库，无法访问世界状态。" });
}

/** The state that an answer tells of, in its headings. */
export const stateLabel = (at: number | undefined) => (at === undefined ? "最新" : `storyTime ${at}`);

export const jsonBlock = (value: unknown) => `\`\`\`json\n${JSON.stringify(value, null, 2)}\n\`\`\``;

/** What one subject is, has and knows. Of a life too long for a model, only the newest of each list. */
export function stateBlock(state: ReducedState, narrowing: string): string {
  const lists = Object.values(state).map((members) => (isRecord(members) ? Object.keys(members).length : 0));
  const newest = (most: number) =>
    Object.entries(state).map(([group, members]) => {
      if (!isRecord(members)) return [group, members];
      const entries = Object.entries(members);
      return [group, Object.fromEntries(entries.slice(Math.max(0, entries.length - most)))];
    });
  return latestWithinBounds(
    Array.from({ length: Math.max(0, ...lists) }),
    ({ length }) => jsonBlock(Object.fromEntries(newest(length))),
    narrowing,
  );
}

const LISTED_CHAPTERS = 5;

/** What the author has rewritten stands in the ledgers as it was, until the chapter is read again. */
export function outdatedNote(worldStore: Pick<WorldStore, "listSummaryStates">, projectId: string): string {
  const outdated = [...worldStore.listSummaryStates(projectId)].flatMap(([id, { isOutdated }]) =>
    isOutdated ? [id] : [],
  );
  if (outdated.length === 0) return "";
  const chapters = formatIdList(outdated, LISTED_CHAPTERS, "章");
  return `\n（有的章改写过，账上记的还是旧文：${chapters}。用到那里的事，先用 chapter_read 核对。）`;
}

const LONGEST_VALUE_CHARACTERS = 2000;

/** For a list of many values, of which one must not crowd out the others. */
export function listedValue<Value>(value: Value): Value | string {
  const isLong = value !== undefined && JSON.stringify(value).length > LONGEST_VALUE_CHARACTERS;
  return isLong ? "（太长，可用 query_world_state 的 attrs 单独查）" : value;
}

export const listedState = (state: ReducedState): ReducedState =>
  Object.fromEntries(Object.entries(state).map(([group, members]) => [group, listedValue(members)]));
