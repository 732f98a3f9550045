/*
 * Turns the profile files of older versions into key entries, file by file in the order of their
 * names. A missing folder gives an empty list, and a profile that cannot be read or used is left
 * out without stopping the others.
 */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import type { ApiKeyEntry, DiscoveredModel } from "@tessary/shared-contracts";
import { type FlatLines, givenText, readFlatFile } from "../../ground/flat-file";
import type { Logger } from "../../ground/logging/process-logger";
import { isFileName } from "./key-files";
import { getModelDir } from "./model-folder";
import { keyIdIn, readProtocol, storedApiKeyIn } from "./read-key-entry";

/** The keys of versions that kept one profile a provider. Each `apiKey` is in its stored form. */
export function readOlderProfiles(home: string, log: Logger): ApiKeyEntry[] {
  const folder = join(getModelDir(home), "profiles");
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .filter((name) => name.endsWith(".yaml"))
    .sort()
    .flatMap((file) => {
      try {
        // Reading and converting both lie inside the try, so a single broken file costs its own
        // key and no other.
        return keyOfProfile(readFlatFile(join(folder, file)));
      } catch (err) {
        log.warn({ file, err }, "older model profile not read — skipped");
        return [];
      }
    });
}

function keyOfProfile(lines: FlatLines): ApiKeyEntry[] {
  const id = keyIdIn(lines);
  const models = modelsOfProfile(lines);
  // The id will name the key's file, so one such as "a/b" is refused here.
  if (!id || !isFileName(id) || models.length === 0) return [];
  const name = givenText(lines, "name") ?? id;
  const baseUrl = givenText(lines, "baseUrl") ?? "";
  return [{ id, name, protocol: readProtocol(lines), baseUrl, apiKey: storedApiKeyIn(lines), models }];
}

function modelsOfProfile(lines: FlatLines): DiscoveredModel[] {
  const models: DiscoveredModel[] = [];
  for (;;) {
    const prefix = `models.${models.length}`;
    const id = givenText(lines, `${prefix}.id`);
    // The first missing number ends the list: with models.0 and models.2, only models.0 is taken.
    if (id === undefined) return models;
    const capabilities = givenText(lines, `${prefix}.capabilities`) ?? "";
    // The order of the list decides, not that of the text: "text,image" gives image, "video,image"
    // also gives image, and an absent line gives text.
    const capability = (["image", "video"] as const).find((known) => capabilities.includes(known)) ?? "text";
    models.push({ id, capability, alias: givenText(lines, `${prefix}.alias`) ?? id, enabled: true });
  }
}
