/*
 * Builds the part of a material's record that follows from its lane, path and format, without
 * touching the disk; the caller adds only how the text was read and its hash.
 */
import { posix } from "node:path";
import { isSubtitleFormat, type Material, type MaterialFormat } from "@tessary/shared-contracts";
import type { Lane } from "../lane";
import { materialSourcePath } from "./source-path";

type SourceRecord = Pick<Material, "scope" | "projectId" | "kind" | "name" | "format" | "provenance" | "chunkSpans">;

/** What a material's record says of its source, whatever could be read of it. */
export function sourceRecord(
  { scope, projectId }: Lane,
  relPath: string,
  format: MaterialFormat,
  reading: Pick<Material["provenance"], "via" | "sourceHash">,
): SourceRecord {
  // In a project, `novels/a.txt` gets the name `a` and the source path `materials/novels/a.txt`.
  // The ingestion time is that of this call.
  return {
    scope,
    projectId,
    kind: "prose",
    name: posix.parse(relPath).name,
    format,
    provenance: {
      medium: isSubtitleFormat(format) ? "video" : "other",
      tier: "unspecified",
      sourcePath: materialSourcePath(scope, relPath),
      ...reading,
      extractor: "builtin-text",
      ingestedAt: new Date().toISOString(),
      author: null,
      lang: null,
      originDate: null,
      description: null,
      url: null,
    },
    chunkSpans: [],
  };
}
