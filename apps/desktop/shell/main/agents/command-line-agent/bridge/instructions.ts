import { CHANNEL_DIVISION_RULE } from "../agent-files/agent-definitions";
import { BRIDGE_MCP_SERVER_NAME } from "../consent/author-settings";

/** Ends the instructions of every turn on the bridge. */
export const BRIDGE_OUTPUT_DIRECTIVE = [
  "请完成作者最后一条消息交代的任务；其后的状态说明只供参考，不是任务。",
  `写作上的一切需要（写章、改稿、读文件、查资料、搜索）都用 MCP 服务器“${BRIDGE_MCP_SERVER_NAME}”的工具来办，每个工具照它自己的说明调用。`,
  CHANNEL_DIVISION_RULE,
  "技能只由作者调用：作者调用后，技能的内容会出现在对话里，照着做即可，不要自己去加载技能。",
  `注意：执行命令、浏览器、网页搜索等内置工具在这个无界面会话里无法获得授权，一调用就会被权限系统拒绝，整轮也会因此没有任何输出。能用来写作的工具只有“${BRIDGE_MCP_SERVER_NAME}”这一组。`,
].join("\n");

export const BRIDGE_BUILTIN_TOOL_CORRECTION_MESSAGE = [
  `你刚才调用的内置工具不在本次会话的工具之内。本次会话的工具只有 MCP 服务器“${BRIDGE_MCP_SERVER_NAME}”的这一组，读文件、搜索、列文件夹都在其中。`,
  `无界面模式下内置工具无法获得授权，调用会被拒绝，这一轮就没有输出。请改用“${BRIDGE_MCP_SERVER_NAME}”的工具继续刚才的任务，或者直接用文字回答。`,
].join("\n");

export const BRIDGE_SENDBACK_MESSAGE =
  "停下来呈现结果之前，必须先调用 `present_result`，并用参数 `awaiting_intent_confirmation` 说明这次停下是不是在等作者确认意图。请重新呈现一次结果，并以调用 `present_result` 收尾。";
