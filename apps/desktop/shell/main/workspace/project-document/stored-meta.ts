import { closeSync, openSync, readSync, type Stats } from "node:fs";
import { isRecord, type ProjectMeta, projectDocumentSchema } from "@tessary/shared-contracts";
import { fileState } from "./recent-documents";
import { readYaml } from "./yaml-text";

/** Many times what any meta takes. */
const HEAD_BYTES = 64 * 1024;

export type StoredMetaReader = ReturnType<typeof createStoredMetas>;

/**
 * What documents say of themselves, from the head of their files alone: our saves put it there, and a long novel's
 * document has megabytes behind it.
 */
export function createStoredMetas() {
  const known = new Map<string, { state: string; meta: ProjectMeta | undefined }>();

  /** Nothing when the head does not tell. Then the whole document has to be read. */
  return (file: string, stats: Stats): ProjectMeta | undefined => {
    const state = fileState(stats);
    const before = known.get(file);
    if (before?.state === state) return before.meta;
    const meta = readMeta(file);
    known.set(file, { state, meta });
    return meta;
  };
}

function readMeta(file: string): ProjectMeta | undefined {
  const head = readHead(file);
  // The next field begins at the start of a line. A text that went on there would lack its end in this part.
  const end = head.startsWith("meta:\n") ? head.search(/\n[a-z]\w*:/) : -1;
  if (end === -1) return undefined;
  try {
    const stored = readYaml(head.slice(0, end));
    return projectDocumentSchema.shape.meta.safeParse(isRecord(stored) ? stored.meta : undefined).data;
  } catch {
    return undefined;
  }
}

function readHead(file: string): string {
  const descriptor = openSync(file, "r");
  try {
    const buffer = Buffer.allocUnsafe(HEAD_BYTES);
    return buffer.toString("utf8", 0, readSync(descriptor, buffer));
  } finally {
    closeSync(descriptor);
  }
}
