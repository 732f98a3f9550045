/** What a novel can be analysed for. The pages have their own texts; `label` is for prompts, `granularity` for us. */
export const DECON_DIMENSIONS = [
  {
    id: "huoke",
    label: "获客漏斗",
    granularity: "开篇章级（前 min(12, 章数) 章，unit=ch:N）——书级面住 P5 读法注入",
  },
  { id: "qidaigan", label: "期待感与铺垫", granularity: "章 + 弧" },
  { id: "jiegou", label: "结构与多线", granularity: "弧——书级面住 P5 读法" },
  { id: "renshe", label: "人设与成长", granularity: "弧（出场退场表 = 纯代码 facts 聚合预注）" },
  {
    id: "shijieguan",
    label: "世界观容纳度",
    granularity: "弧——书级面住读法；层级-字数证据 = style_stats + 设定段预注",
  },
  { id: "qingxu", label: "情绪与爽点", granularity: "章 + 弧" },
  { id: "wenbi", label: "文笔与画面感", granularity: "章级抽查（深度档主战场 = 名场面细批，P5）" },
  { id: "zaogeng", label: "造梗与互动", granularity: "章 + 弧" },
  {
    id: "xinxicha",
    label: "信息控制",
    granularity: "章级（消费 P1b 标注 + P3b 统计预注，不重打）+ 弧级读者知识曲线",
  },
  { id: "shijian", label: "时间三轴", granularity: "章 + 弧（频率面）" },
  { id: "fubi", label: "伏笔形态学", granularity: "弧（埋-收配对 LLM 判，回收点锚点必带——P6 纯代码终验）" },
  { id: "duizhao", label: "对照与变奏", granularity: "弧（同类场景聚类纯代码预注 + LLM 析变奏）" },
  { id: "style", label: "风格维（风格卡通道）", granularity: "书级抽样（14 节 payload + style_report）" },
] as const;

export type DeconDimensionId = (typeof DECON_DIMENSIONS)[number]["id"];
export const DECON_DIMENSION_IDS: readonly DeconDimensionId[] = DECON_DIMENSIONS.map(({ id }) => id);

/** Those that yield craft findings. "style" yields a style card instead, and never counts towards a tier's limit. */
export type DeconCraftDimensionId = Exclude<DeconDimensionId, "style">;
export const DECON_CRAFT_DIMENSION_IDS: readonly DeconCraftDimensionId[] = DECON_DIMENSION_IDS.filter(
  (id) => id !== "style",
);
