import type { DeconStyleSectionKey } from "@tessary/shared-contracts";

/** By these the style card knows its sections again. */
export const DECON_STYLE_SECTION_HEADINGS: Record<DeconStyleSectionKey, string> = {
  voice: "## ① 声音画像",
  stats: "## ② 机械统计",
  syntax: "## ③ 句法与文字节奏",
  narrative: "## ④ 叙事节奏",
  dialogue: "## ⑤ 对话",
  description: "## ⑥ 描写的取舍",
  imagery: "## ⑦ 意象与比喻思维",
  emotion: "## ⑧ 情绪手法",
  info: "## ⑨ 信息处理",
  character: "## ⑩ 人物呈现法",
  expectation: "## ⑪ 期待管理",
  prohibitions: "## ⑫ 禁则",
  excerpt: "## ⑬ 节选（few-shot）",
  appendix: "## ⑭ 原文附录",
};
