import { isRecord, isWrittenText, parseJson, recordOf, recordsIn } from "@tessary/shared-contracts";
import type { ToolContext, ToolDefinition, ToolResult } from "../contracts/tool";
import { executeRemoteTool } from "../tools/define-tool";

export interface OutlineQualityIssue {
  code: string;
  severity: "warning";
  message: string;
  targets: { kind: "field"; id: string }[];
  suggestion: string;
}

interface QualityGate extends Pick<OutlineQualityIssue, "code" | "message" | "suggestion"> {
  field: string;
  isMet(value: unknown): boolean;
}

/** What long serials lack most often, in the order in which the model reads of it. */
const QUALITY_GATES: readonly QualityGate[] = [
  {
    code: "has_central_conflict",
    field: "central_conflict",
    isMet: isWrittenText,
    message: "大纲缺核心冲突——没有贯穿全书的对抗轴，各卷高潮会各打各的，攒不起合力",
    suggestion: "补一句贯穿全书的核心冲突：谁在追求什么、谁在阻止、输赢的赌注是什么（一句话即可，不必展开）",
  },
  {
    code: "has_major_turning_points",
    field: "major_turning_points",
    isMet: (value) => recordsIn(value).some(({ label }) => isWrittenText(label)),
    message: "大纲缺主要转折点——长篇没有命运改变的站点，中段会平铺直叙失去引力",
    suggestion:
      "至少标一个带简短中文名 label 的锚点（core-anchor 主锚点 = 多线全汇的交汇点，如决战/总揭露；secondary-anchor/fork-point 按需加）",
  },
  {
    code: "has_ending_direction",
    field: "ending_direction",
    isMet: isWrittenText,
    message: "大纲缺结局方向——长篇没有终点站，中段会失去引力",
    suggestion: "写明结局方向（一句话即可：圆满/悲剧/开放式，落在谁身上、了结什么）",
  },
];

const HEADING = "大纲质量提示（不阻断——草案仍会呈给作者审阅；以下是长篇大纲的常见缺口，建议趁这次产出补全）：";

/**
 * The tool that proposes an outline, with advice on what the outline lacks. It holds nothing back: the author gets the
 * proposal as the handler made it.
 */
export function outlineUpdateWithQualityGates(definition: Omit<ToolDefinition, "execute">): ToolDefinition {
  return {
    ...definition,
    async execute(given, context) {
      const reply = await executeRemoteTool(definition.id, given, context);
      if (reply.metadata?.type !== "field_patch") return reply;
      const current = await readCurrentOutlineBestEffort(context);
      const proposed = recordOf(given)?.outline;
      return attachOutlineQualityGates(reply, current && isRecord(proposed) ? { ...current, ...proposed } : proposed);
    },
  };
}

export function attachOutlineQualityGates(reply: ToolResult, outline: unknown): ToolResult {
  const qualityGateIssues = validateOutlineQualityGates(outline);
  if (qualityGateIssues.length === 0) return reply;
  const advice = qualityGateIssues.map(({ message, suggestion }) => `- ${message}。建议：${suggestion}`);
  return {
    ...reply,
    output: [reply.output, "", HEADING, ...advice].join("\n"),
    metadata: { ...reply.metadata, qualityGateIssues },
  };
}

export function validateOutlineQualityGates(outline: unknown): OutlineQualityIssue[] {
  const fields = recordOf(outline) ?? {};
  return QUALITY_GATES.filter(({ field, isMet }) => !isMet(fields[field])).map(
    ({ code, field, message, suggestion }) => ({
      code,
      severity: "warning",
      message,
      targets: [{ kind: "field", id: field }],
      suggestion,
    }),
  );
}

/** Undefined where there is no outline yet, and where it cannot be read: the proposal is then looked at alone. */
export async function readCurrentOutlineBestEffort(context: ToolContext): Promise<Record<string, unknown> | undefined> {
  try {
    const { output } = await executeRemoteTool("outline_read", {}, context);
    return recordOf(parseJson(output));
  } catch {
    return undefined;
  }
}
