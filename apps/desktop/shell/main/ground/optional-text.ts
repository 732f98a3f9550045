import { existsSync } from "node:fs";
import { decodeFileToUtf8, readRegularFileSync } from "@tessary/desktop-agent";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "./logging/process-logger";

/** Without content when there is no such file. */
export type OptionalText = { ok: true; content?: string } | { ok: false; reason: string };

/** Reads a text that need not exist yet. Nobody may write over one that is there and cannot be read. */
export function readOptionalText(log: Logger, filePath: string, warning: string): OptionalText {
  try {
    return existsSync(filePath) ? { ok: true, content: decodeFileToUtf8(readRegularFileSync(filePath)) } : { ok: true };
  } catch (err) {
    log.warn({ err, filePath }, warning);
    return { ok: false, reason: errorMessage(err) };
  }
}
