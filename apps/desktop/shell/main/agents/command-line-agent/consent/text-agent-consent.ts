/*
 * Stores whether the author turned the text agent off. Only a refusal is ever recorded; turning
 * the agent on again writes a file without a choice, which reads as undefined and so as enabled.
 */
import { join } from "node:path";
import type { Logger } from "../../../ground/logging/process-logger";
import type { ConsentStoreOptions } from "./bridge-consent";
import { readConsentFile, writeConsentFile } from "./consent-file";

export const defaultTextAgentConsentFilePath = (home: string): string =>
  join(home, ".brimel", "agy-text-agent", "consent.json");

export interface TextAgentConsentOptions extends ConsentStoreOptions {
  log: Pick<Logger, "warn">;
}

/** The text agent is on until the author turns it off, and also off while nobody can tell what the author chose. */
export function createAgyTextAgentConsentStore({ filePath, now = () => new Date(), log }: TextAgentConsentOptions) {
  // Belongs to this store and is never reset, so repeated reads of a broken file warn only once.
  let isCorruptionLogged = false;
  return {
    read(): "declined" | "corrupt" | undefined {
      // "declined" is the only choice accepted here, so a file that says "allowed" is corrupt and
      // leaves the agent off.
      const consent = readConsentFile(filePath, ["declined"]);
      if (consent === "corrupt" && !isCorruptionLogged) {
        isCorruptionLogged = true;
        log.warn(
          { component: "agy-text-agent", filePath },
          "同意状态文件损坏，按关闭处理（宁少写不误写全局，不写真实全局文件）——可在设置页重新开启自愈",
        );
      }
      return consent;
    },
    markDeclined: (): void => writeConsentFile(filePath, { consent: "declined", updatedAt: now() }),
    // Overwrites whatever is there, and so also ends the corrupt state.
    clearDeclined: (): void => writeConsentFile(filePath),
    filePath: (): string => filePath,
  };
}

export type AgyTextAgentConsentStore = ReturnType<typeof createAgyTextAgentConsentStore>;

export const textAgentConsentEnabled = (consent: ReturnType<AgyTextAgentConsentStore["read"]>): boolean =>
  consent === undefined;
