/*
 * Connects the channels for reference materials with the code that does the work. On registration
 * it builds one set of needs, including the way from a material to its lane, and hands it to the
 * makers of the import, edit and delete handlers. Looking up, listing, reading a source again and
 * searching online are handled here, on top of the indexer and the research functions. Input
 * arrives as unknown and is checked before use. A source that was read again is announced to the
 * rest of the app before the reply goes out.
 */
import { join } from "node:path";
import {
  compareFileNames,
  errorMessage,
  isRecord,
  type MaterialDetail,
  type MaterialReingestReply,
  type MaterialSummary,
  refuse,
  trimmed,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { createImportSources } from "../../workspace/project-files/import-sources";
import type { Research } from "../research/research";
import { coerceMaterialIdInput, coerceScopeInput, createChannelLanes } from "./channel-lane";
import { createDeleteMaterial, type DeleteMaterialNeeds } from "./delete-material";
import { createMaterialEdits } from "./edit-material";
import { createImportFiles } from "./import-files";
import { createImportPage } from "./import-page";
import { derivedRelPathForMaterial, relInMaterialsOfSourcePath } from "./lanes";
import type { MaterialSummaryRow } from "./material-rows";

/**
 * The way to a lane is left out because registration makes it itself from the indexer and the
 * allowed paths.
 */
export interface MaterialChannelsNeeds extends Omit<DeleteMaterialNeeds, "resolveLane"> {
  home: string;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  research: Pick<Research, "searchOnlineSourcesCore" | "fetchOnlinePageAsMarkdown">;
}

/** Reference materials. Requests that only read reject when they are wrong; all others always get an answer. */
export function registerMaterialIpc(channels: DesktopChannels, given: MaterialChannelsNeeds): void {
  const { materials, research, log } = given;
  const { materialIndexer, sendMaterialChanged } = materials;
  const resolveLane = createChannelLanes(materialIndexer, given.allowedPaths);
  // The research functions are spread in beside the rest, so handlers find them at the top level.
  // What is named after the spreads wins over a field of the same name in them.
  const needs = { ...given, ...research, resolveLane, importSources: createImportSources(given.home) };
  const edits = createMaterialEdits(needs);

  // An unknown id gives null, while input without an id throws. A material whose lane cannot be
  // found is still returned, with null for both paths.
  const getMaterial = (input: unknown): MaterialDetail | null => {
    const materialId = coerceMaterialIdInput(input);
    if (!materialId) throw new Error("materials:get 需要 materialId");
    const material = materialIndexer.getMaterialRow(materialId);
    if (!material) return null;
    const lane = resolveLane(material);
    // In a project, "materials/a.txt" has become "a.txt" by now, since the root already ends in
    // "materials". Joining the stored path as it is would name that folder twice.
    const absolute = (relPath: string | undefined) =>
      lane && relPath !== undefined ? join(lane.materialsRoot, relPath) : null;
    return {
      material,
      derivedAbsPath: absolute(derivedRelPathForMaterial(material)),
      sourceAbsPath: absolute(relInMaterialsOfSourcePath(material)),
    };
  };

  // The checks go from the input over the record to the lane, each with its own refusal, so the
  // indexer is reached only with a usable path and lane.
  const reingestMaterial = async (input: unknown): Promise<MaterialReingestReply> => {
    const materialId = coerceMaterialIdInput(input);
    if (!materialId) return refuse("invalid-input", "需要 materialId");
    const material = materialIndexer.getMaterialRow(materialId);
    if (!material) return refuse("not-found");
    const { scope, projectId, provenance } = material;
    const relPath = relInMaterialsOfSourcePath(material);
    if (!relPath) return refuse("operation-failed", `登记行 source_path 形态异常：${provenance.sourcePath}`);
    const lane = resolveLane(material);
    if (!lane) return refuse("unregistered", "项目车道材料的项目未在注册库（重开项目后自愈）");
    try {
      const result = await materialIndexer.registerMaterial(lane.descriptor, relPath);
      if (result.outcome === "unregistered") return refuse("unregistered");
      if (result.outcome === "rejected") return refuse("operation-failed", `摄取失败：${result.reason}`);
      const { outcome } = result;
      // Sent only after both refusals above, so listeners hear of no attempt that was turned down.
      // An "orphaned" outcome is announced as a deletion, though the reply is still ok and carries
      // the outcome.
      sendMaterialChanged({
        scope,
        projectId,
        materialId,
        reason: outcome === "orphaned" ? "deleted" : "reingested",
      });
      return { ok: true, outcome, materialId };
    } catch (error) {
      log.warn({ err: errorMessage(error), materialId }, "materials:reingest register threw");
      // A throw from the indexer or from the announcement ends here, which keeps the promise that
      // this request gets an answer.
      return refuse("operation-failed", errorMessage(error));
    }
  };

  channels.answer("materials:list", (input) => {
    const { scope, projectId } = coerceScopeInput(input);
    if (!scope) throw new Error("materials:list 需要 scope（project|global）");
    if (scope === "project" && !projectId) throw new Error("materials:list 项目车道需要 projectId");
    const materials = materialIndexer.listMaterialSummaries(scope, projectId).map(toSummary);
    // Sorted by path and not by the shown name, so renaming a material does not move it. The
    // comparison puts 第9讲 before 第10讲.
    return materials.sort((one, other) => compareFileNames(one.sourcePath, other.sourcePath));
  });
  channels.answer("materials:names", materialIndexer.listMaterialNames);
  channels.answer("materials:get", getMaterial);
  channels.answer("materials:delete", createDeleteMaterial(needs));
  channels.answer("materials:reingest", reingestMaterial);
  channels.answer("materials:import", createImportFiles(needs));
  channels.answer("materials:update-provenance", edits.updateProvenance);
  channels.answer("materials:update-name", edits.updateName);
  channels.answer("materials:import-online", createImportPage(needs));
  channels.answer("materials:search-online", (input: unknown) => {
    const { query, limit } = isRecord(input) ? input : {};
    const wanted = trimmed(query);
    if (!wanted) throw new Error("materials:search-online 需要 query（关键词）");
    // Number.isFinite does not convert: 3 is passed on as 3, while "3", NaN or no limit at all
    // become undefined.
    return research.searchOnlineSourcesCore(wanted, Number.isFinite(limit) ? Number(limit) : undefined);
  });
}

/**
 * Flattens a row for the list. The hash is taken out by name so that the spread does not carry it
 * along. A new top-level field passes through by itself, but one inside provenance or quality
 * reaches the list only if it is named here.
 */
function toSummary({ provenance, quality, contentHash: _hash, ...material }: MaterialSummaryRow): MaterialSummary {
  const { medium, tier, author, lang, originDate, sourcePath, ingestedAt } = provenance;
  const { charCount, scanned, nonUtf8, parseNotes, chapterDetection } = quality;
  return {
    ...material,
    medium,
    tier,
    author,
    lang,
    originDate,
    sourcePath,
    ingestedAt,
    charCount,
    scanned,
    nonUtf8,
    parseNotes,
    chapterMethod: chapterDetection.method,
    chapterConfidence: chapterDetection.confidence,
  };
}
