/*
 * Describes the outside service that parses documents. Kind and address must both be present or
 * both absent, and a lone one is reported at `baseUrl`, so the frozen empty default passes as "no
 * service".
 */
import { z } from "zod";

export const docParserKindSchema = z.enum(["mineru", "docling", "custom"]);
export type DocParserKind = z.infer<typeof docParserKindSchema>;

/** A service that reads documents. Without one they are read here. */
export const docParserConfigSchema = z
  .object({ type: docParserKindSchema.optional(), baseUrl: z.url().optional() })
  .refine(({ type, baseUrl }) => (type === undefined) === (baseUrl === undefined), {
    path: ["baseUrl"],
    error: "docParser 配置须 type 与 baseUrl 成对出现（两者都空=未配置，走内置解析兜底；type 定了 baseUrl 必填）",
  });
export type DocParserConfig = z.infer<typeof docParserConfigSchema>;

export const DEFAULT_DOC_PARSER_CONFIG: Readonly<DocParserConfig> = Object.freeze({});
