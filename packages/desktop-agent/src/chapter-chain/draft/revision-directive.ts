import { characterBoundary, isFilledText, isRecord, type RevisionIntent, recordOf } from "@tessary/shared-contracts";

/**
 * The artifact "revision_intent" where it has the shape of one. Looser than the schema, and it gives the record itself:
 * an odd detail must not turn the rewriting of one passage into a new chapter.
 */
export function readRevisionIntent(raw: unknown): RevisionIntent | undefined {
  if (!isRecord(raw) || !hasIntentShape(raw)) return undefined;
  if ("structuralEdit" in raw && typeof raw.structuralEdit !== "boolean") delete raw.structuralEdit;
  return raw as RevisionIntent;
}

function hasIntentShape({ change, lockedItems, rationale, provenance, scope }: Record<string, unknown>): boolean {
  const { summary, details } = recordOf(change) ?? {};
  const { rawUserInstruction, compilerNote } = recordOf(provenance) ?? {};
  const texts = [summary, recordOf(rationale)?.note, rawUserInstruction, compilerNote];
  if (scope !== undefined) texts.push(recordOf(recordOf(scope)?.anchor)?.quote);
  return (
    texts.every((text) => typeof text === "string") &&
    Array.isArray(lockedItems) &&
    (details === undefined || Array.isArray(details))
  );
}

/**
 * What the writer is told of a revision; empty when it writes the whole chapter anew from a changed plan. A directive for
 * the whole chapter comes with the last draft, so that what nobody asked to change stays.
 */
export function formatRevisionIntent(raw: unknown, formerText?: unknown): string {
  const intent = readRevisionIntent(raw);
  const quote = intent?.scope?.anchor.quote;
  if (!intent || (intent.structuralEdit && quote === undefined)) return "";

  const { change, lockedItems, provenance, rationale } = intent;
  const isPassage = quote !== undefined;
  const hasFormer = !isPassage && isFilledText(formerText);
  const lines = [
    "",
    "---",
    "【段落级改稿指令】",
    isPassage
      ? `【选区范围】只改下面这段选中的文字，选区以外一个字都不动：\n${quote}`
      : "【范围】整章（作者没有选中某一段）",
    `【改什么】${change.summary}`,
    ...(change.details?.length ? [`【细化】${change.details.join("；")}`] : []),
    "【不改什么（锁定项，严禁越界改动）】",
    ...(lockedItems.length > 0 ? lockedItems.map(lockedItemLine) : ["  （无锁定项）"]),
    `【用户原话（硬权威）】${provenance.rawUserInstruction}`,
    `【AI 编译说明（软，标「LLM 理解非用户原话」）】${provenance.compilerNote}`,
    `【触发原因】${rationale.note}`,
    isPassage
      ? "【输出要求】**只输出重写后的这一段，放在 passageText；text 留空字符串**"
      : "【输出要求】输出整章正文，放在 text",
    ...(isPassage ? surroundings(quote, intent.scope?.anchor.rangeHint?.from, formerText) : []),
    ...(hasFormer ? [`【上一稿】只改上面要求改的地方，其余逐字照抄：\n${formerText}\n【上一稿完】`] : []),
  ];
  return `${lines.join("\n")}\n`;
}

/** In characters. */
const SURROUNDINGS = { before: 800, after: 500 } as const;

/** What stands before and behind the passage, so that the new one fits in. */
function surroundings(quote: string, from: number | undefined, text: unknown): string[] {
  if (typeof text !== "string") return [];
  const at = from !== undefined && text.startsWith(quote, from) ? from : text.indexOf(quote);
  if (at === -1) return [];
  const end = at + quote.length;
  const between = (start: number, stop: number) =>
    text.slice(characterBoundary(text, Math.max(0, start)), characterBoundary(text, stop)).trim();
  return [
    "【选区前后】只让你接上语气和事情，不改，也不重复",
    `【前文】\n${between(at - SURROUNDINGS.before, at) || "（没有，这段就是开头）"}`,
    `【后文】\n${between(end, end + SURROUNDINGS.after) || "（没有，这段就是结尾）"}`,
    "【前后完】",
  ];
}

function lockedItemLine({ field, authority, evidence }: RevisionIntent["lockedItems"][number]): string {
  const tag = authority === "hard" ? "硬锁（用户原话）" : "软锁（AI 推断）";
  return `  - [${tag}] ${field}${evidence ? `；依据：${evidence}` : ""}`;
}

export function formatRevisionFeedback(feedback: unknown): string {
  if (typeof feedback !== "string" || feedback.trim() === "") return "";
  return `\n---\n【改稿反馈】作者看过这一稿，要求按下面的意见重写本章；其余要求照旧。\n${feedback.trim()}\n`;
}
