import { existsSync } from "node:fs";
import { join } from "node:path";
import {
  DEFAULT_DOC_PARSER_CONFIG,
  type DocParserConfig,
  docParserConfigSchema,
  flatText,
} from "@tessary/shared-contracts";
import { givenText, readFlatFile, writeFlatFile } from "../../ground/flat-file";
import { getModelDir } from "../../models/model-settings/model-folder";

export type ParserSettings = ReturnType<typeof createParserSettings>;

/** Which service of the author's reads documents, if any. */
export function createParserSettings(home: string) {
  const path = join(getModelDir(home), "doc-parser.yaml");
  return {
    path,

    /** A file that makes no sense means that there is no service. */
    readDocParserConfig(): DocParserConfig {
      if (!existsSync(path)) return { ...DEFAULT_DOC_PARSER_CONFIG };
      try {
        const lines = readFlatFile(path);
        const [type, baseUrl] = ["type", "baseUrl"].map((key) => givenText(lines, key)?.trim());
        return docParserConfigSchema.parse({ type, baseUrl });
      } catch {
        return { ...DEFAULT_DOC_PARSER_CONFIG };
      }
    },

    /** Throws for a setting that makes no sense, and changes nothing then. */
    writeDocParserConfig(given: DocParserConfig): void {
      const { type, baseUrl } = docParserConfigSchema.parse(given);
      writeFlatFile(
        path,
        new Map(
          type && baseUrl
            ? [
                ["type", flatText(type)],
                ["baseUrl", flatText(baseUrl)],
              ]
            : [],
        ),
      );
    },
  };
}
