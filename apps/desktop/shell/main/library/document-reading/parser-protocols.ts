import { type DocParserKind, recordOf } from "@tessary/shared-contracts";

/** How a kind of service is asked. */
export interface ParserProtocol {
  /** For the author. */
  name: string;
  path: string;
  fileField: string;
  /** Further fields of the form, behind the file. */
  wishes: readonly [name: string, value: string][];
  markdownOf(reply: unknown): unknown;
  /** Said to the author when there is no Markdown. */
  missing: string;
}

export const PROTOCOLS: Readonly<Record<DocParserKind, ParserProtocol>> = {
  mineru: {
    name: "MinerU",
    path: "/file_parse",
    fileField: "files",
    wishes: [
      ["return_md", "true"],
      ["backend", "pipeline"],
    ],
    markdownOf(reply) {
      const content = recordOf(reply)?.md_content;
      return Array.isArray(content) ? content[0] : content;
    },
    missing: "MinerU 端点响应中未找到可用的 md_content 字段",
  },
  docling: {
    name: "docling",
    path: "/v1/convert/source",
    fileField: "files",
    wishes: [["to_formats", "md"]],
    markdownOf: (reply) => recordOf(recordOf(recordOf(reply)?.document)?.md)?.content,
    missing: "docling 端点响应中未找到 document.md.content 字段",
  },
  custom: {
    name: "custom",
    path: "/parse",
    fileField: "file",
    wishes: [],
    markdownOf: (reply) => recordOf(reply)?.markdown,
    missing: "custom 端点响应中未找到 markdown 字段",
  },
};
