import { createHash } from "node:crypto";

/** Records are described by a JSON text without white space, so that nothing depends on how it is laid out. */
export function hashOf(payload: string | object): string {
  const text = typeof payload === "string" ? payload : JSON.stringify(payload);
  return createHash("sha256").update(text).digest("hex");
}

/** By which a text is recognised in the records of materials, attachments and distillations. */
export const contentHashOf = (text: string): string => `sha256:${hashOf(text)}`;
