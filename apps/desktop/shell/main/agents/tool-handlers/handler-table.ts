import { recordOf } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import { listFilesHandler } from "../agent-file-tools/list-files";
import { readFileHandler } from "../agent-file-tools/read-file";
import { searchHandler } from "../agent-file-tools/search";
import type { FileToolCall } from "../agent-file-tools/tool-call";
import { createWriteFileHandler } from "../agent-file-tools/write-file";
import type { ToolHandler, ToolReply } from "./tool-handler";

export interface ToolHandlerNeeds {
  toolEvents: Pick<ToolEvents, "notifyUI">;
}

/** Every tool that the main process runs for an agent, by its id. */
export function createToolHandlers({ toolEvents }: ToolHandlerNeeds): ReadonlyMap<string, ToolHandler> {
  return new Map([
    ["read_file", onProjectFiles(readFileHandler)],
    ["write_file", onProjectFiles(createWriteFileHandler(toolEvents))],
    ["list_files", onProjectFiles(listFilesHandler)],
    ["search", onProjectFiles(searchHandler)],
  ]);
}

/** Parameters that are no record hold nothing: the handler then says what it misses. */
function onProjectFiles(handler: (call: FileToolCall) => ToolReply | Promise<ToolReply>): ToolHandler {
  return ({ params, projectDir }) => handler({ params: recordOf(params) ?? {}, projectDir });
}
