/*
 * Declares the tools with which a model searches wikis and the web, fetches or renders pages, and
 * reads documents and images. Each is a remote proxy made of an id, a class, a description and a
 * parameter schema, with no handler given here. The descriptions also tell the model how to chain
 * the tools: wiki_search supplies the exact title for wiki_read, and screenshots from render_page
 * go to analyze_image. Because they refer to one another by id, renaming a tool means changing the
 * texts of its neighbours as well.
 */
import { nonEmptyText } from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";

/**
 * A whole number from 1 up, shared by the limit of web_search and the maxChars of web_fetch and
 * parse_document: 1 passes, while 0, -3 and 2.5 are refused. The upper limits differ from field to
 * field and stand in the descriptions, not in this schema. Each use adds its own description and
 * is optional, so leaving the field out is valid.
 */
const count = z.int().min(1);

/** Looking things up outside the work. */
export const researchTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "wiki_search",
    class: "read",
    description:
      "在 wiki 站点里找条目。默认同时查官方站和镜像站，合并去重。官方站按标题前缀匹配，查不到时把词缩短再试；镜像站查全文。返回标题、网址和摘要。标题常带全角括号，选定后把准确标题交给 wiki_read 读全文。",
    parameters: z.object({
      query: nonEmptyText.describe("搜索词。官方站匹配标题前缀，镜像站查全文"),
      site: z
        .string()
        .describe("moegirl-cn 官方站，前缀匹配；moegirl-uk 镜像站，全文检索；auto（默认）两站合并去重")
        .optional(),
      limit: z.int().describe("最多返回几条，默认 10，上限 10").optional(),
    }),
  }),
  remoteToolProxy({
    id: "wiki_read",
    class: "read",
    description:
      "读一个 wiki 条目的全文。先读官方站，失败自动换镜像站。返回略加清理的 wikitext（去掉参考文献、脚注、注释和隐藏块，保留模板，超过 16000 字符截断），附来源网址、许可和取得日期。标题必须与 wiki_search 给出的完全一致。",
    parameters: z.object({
      title: nonEmptyText.describe("条目的准确标题，最好从 wiki_search 的结果里照抄，全角括号也算在内"),
      site: z.string().describe("默认 moegirl-cn；读取失败时自动换镜像站").optional(),
    }),
  }),
  remoteToolProxy({
    id: "web_search",
    class: "read",
    description:
      "搜索网页。不用配置就能用：依次尝试本机 SearXNG、Bing、百度、DuckDuckGo，超时、被反爬拦下或没有结果就换下一个；配置了 SearXNG、Tavily、Bocha 或 AnySearch 则优先用它们。结果注明来自哪个引擎；全部失败时逐个说明原因。查 wiki 条目先用 wiki_search。",
    parameters: z.object({
      query: nonEmptyText.describe("搜索词"),
      limit: count.describe("最多返回几条，默认 10，上限 10").optional(),
    }),
  }),
  remoteToolProxy({
    id: "web_fetch",
    class: "read",
    description:
      "抓取一个公开的 HTTP 或 HTTPS 网址，按内容类型处理：HTML 转成干净的 Markdown（去掉脚本、样式和导航）；纯文本、Markdown、JSON、XML 原样返回；PDF 请改用 parse_document，图片请改用 analyze_image。结果附来源网址和取得日期，默认到 16000 字符截断。",
    parameters: z.object({
      url: nonEmptyText.describe("HTTP 或 HTTPS 网址"),
      maxChars: count.describe("最多返回多少字符，默认 16000，上限 32000").optional(),
    }),
  }),
  remoteToolProxy({
    id: "render_page",
    class: "read",
    description:
      "在隐藏的沙盒浏览器窗口里打开网页，返回两路结果：完整文字（折叠起来的也算），以及从上到下分段的截图，存在本地，可交给 analyze_image。用于靠脚本或版面才能看懂的页面。要花几秒，web_fetch 取不到渲染后的内容时才用。",
    parameters: z.object({
      url: nonEmptyText.describe("要渲染并截图的 HTTP 或 HTTPS 网址"),
      expandCollapsibles: z.boolean().describe("true=注入样式，强制展开折叠块（默认 false）").optional(),
      includeText: z.boolean().describe("是否返回文字（默认 true）；只要截图时传 false").optional(),
    }),
  }),
  remoteToolProxy({
    id: "parse_document",
    class: "read",
    description:
      "把项目里的文档（PDF、DOCX、TXT、MD）转成 Markdown。PDF 先交给配置好的解析端点（MinerU 或 Docling，识字和版面更好，在「研究与视觉」设置页配置）；没有配置或失败时，退回内置的文字层解析并注明。疑似没有文字层的扫描件，会建议改用 analyze_image 或配置端点。默认到 32000 字符截断，结果注明用了哪个解析器。",
    parameters: z.object({
      filePath: nonEmptyText.describe("文档相对项目根目录的路径，如 research 目录下的 PDF、settings 目录下的 DOCX"),
      maxChars: count.describe("最多返回多少字符，默认 32000，上限 64000").optional(),
    }),
  }),
  remoteToolProxy({
    id: "analyze_image",
    class: "read",
    description:
      "看图：读出图中文字、描述画面、提取设定信息。配置了视觉模型就直接返回分析。没有配置则返回手动模式：图片已存到本地并复制到剪贴板；把其中的提示词原样转给作者，请作者在自己的识图应用里跑一遍，再把结果贴回来。结果贴回之前，不要编造图里有什么。",
    parameters: z.object({
      imagePath: nonEmptyText
        .describe("项目内图片的相对路径，如 .brimel/research-media/ 下的截图。与 imageUrl 二选一")
        .optional(),
      imageUrl: nonEmptyText.describe("公开的 HTTP 或 HTTPS 图片地址，最大 10 MB。与 imagePath 二选一").optional(),
      prompt: nonEmptyText.describe("要对图做什么：读出全部文字、描述构图与氛围、提取角色的能力等"),
    }),
  }),
];
