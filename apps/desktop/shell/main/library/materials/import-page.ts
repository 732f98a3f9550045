/*
 * Fetches a web page as Markdown, writes it into the online folder of a lane and registers it as a
 * material. Input, lane and a first name conflict are checked before the fetch, so a request that
 * cannot succeed costs no network call. The file is written before it is registered and stays on
 * disk if that fails. An event is sent only after a successful registration.
 */
import { existsSync } from "node:fs";
import { join, parse } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import {
  categoryToProvenanceDefaults,
  errorMessage,
  isRecord,
  MATERIAL_ONLINE_CATEGORIES,
  type OnlineImportReply,
  recordOf,
  refuse,
  trimmed,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { keepBeforeLoss } from "../../workspace/local-history/local-history";
import {
  type FetchOnlinePage,
  type OnlinePage,
  onlineTruncationNote,
} from "../research/online-sources/fetch-online-page";
import {
  ONLINE_SOURCE_DIR,
  ONLINE_STEM_HASH_WIDTHS,
  onlineFileNameFor,
} from "../research/online-sources/page-file-name";
import { type ChannelLane, coerceScopeInput, type ResolveChannelLane } from "./channel-lane";
import { materialSourcePath } from "./ingestion/source-path";
import { historyRootOf } from "./lane";
import type { Materials } from "./materials";
import { hasStemConflict, makeSourceFolder } from "./place-in-lane";
import type { MaterialRegistrationResult } from "./register-material";

export interface ImportPageNeeds {
  materials: Pick<Materials, "materialIndexer" | "sendMaterialChanged">;
  resolveLane: ResolveChannelLane;
  fetchOnlinePageAsMarkdown: FetchOnlinePage;
  log: Logger;
}

/**
 * Added to failures that come after the file was written, to tell the author that the text is not
 * lost.
 */
const LATER = "（文件已保留，watcher/backfill 稍后自愈登记）";

/** Keeps the text of a web page as a material. The same address always leads to the same file. */
export function createImportPage({ materials, resolveLane, fetchOnlinePageAsMarkdown, log }: ImportPageNeeds) {
  const { materialIndexer, sendMaterialChanged } = materials;

  const stemConflict = (folder: string, name: string) =>
    hasStemConflict(folder, name)
      ? refuse("stem-conflict", `同名异扩展材料已存在（${ONLINE_SOURCE_DIR}/${parse(name).name}.*）——派生 .md 路径冲突`)
      : undefined;

  /** Nothing when all names that the address can have belong to other pages. */
  const chooseName = (lane: ChannelLane, folder: string, url: string, finalUrl: string): string | undefined =>
    ONLINE_STEM_HASH_WIDTHS.map((width) => onlineFileNameFor(url, width)).find((name) => {
      // Widths are tried in their order and the first fitting name wins, so a later one is reached
      // only when those before it belong to other pages.
      if (!existsSync(join(folder, name))) return true;
      const materialId = materialIndexer.materialIdAt(lane, `${ONLINE_SOURCE_DIR}/${name}`);
      const known = materialIndexer.getMaterialRow(materialId)?.provenance.url;
      // Rows hold the address after redirects. If A redirects to B, the first import stores B; on
      // the second, `known` is B, which equals `finalUrl` but not `url`, and the same file is used
      // again. A file without a row or a stored address counts as taken by another page.
      return Boolean(known) && (known === url || known === finalUrl);
    });

  return async function importOnlineMaterial(input: unknown): Promise<OnlineImportReply> {
    const { scope, projectId } = coerceScopeInput(input);
    const url = trimmed(recordOf(input)?.url);
    // Taking the value from the known list gives it its exact type; anything else ends as
    // undefined and is refused below.
    const category = MATERIAL_ONLINE_CATEGORIES.find((known) => isRecord(input) && input.category === known);
    if (!url || !scope || !category) {
      return refuse("invalid-input", "需要 url、scope（project|global）与 category（四档类别）");
    }
    // The global lane needs no project id, so only this scope asks for one.
    if (scope === "project" && !projectId) return refuse("invalid-input", "项目车道需要 projectId");
    const lane = resolveLane({ scope, projectId });
    if (!lane) return refuse("unregistered", "项目车道需要有效 projectId（注册库可解析）");
    const folder = join(lane.materialsRoot, ONLINE_SOURCE_DIR);
    // Tests the name of the default width, only to spare the fetch. The name chosen later can have
    // another width, which is why the conflict is tested again after it.
    const early = stemConflict(folder, onlineFileNameFor(url));
    if (early) return early;

    const page = await fetchOnlinePageAsMarkdown(url);
    if (!page.ok) return page;
    // Has to wait for the fetch, since the final address is known only then.
    const name = chooseName(lane, folder, url, page.finalUrl);
    if (!name) {
      return refuse("stem-conflict", "在线材料路径占位冲突（sha 宽度阶梯用尽）——请检查 online/ 内同源文件");
    }
    const conflict = stemConflict(folder, name);
    if (conflict) return conflict;
    const file = join(folder, name);
    try {
      // Made only now, so that a failed fetch or a conflict leaves no new folder behind.
      makeSourceFolder(lane, ONLINE_SOURCE_DIR);
      // The author may have edited the earlier copy.
      keepBeforeLoss(historyRootOf(lane), file);
      atomicWriteFileSync(file, page.content);
    } catch (error) {
      return refuse("ingest-failed", `在线材料落盘失败：${errorMessage(error)}`);
    }

    const relPath = `${ONLINE_SOURCE_DIR}/${name}`;
    let registered: MaterialRegistrationResult;
    try {
      // `originOf` is spread last, so the address and origin of this page win over the defaults of
      // the category. A shortened page carries a note with its original length.
      registered = await materialIndexer.registerMaterial(lane.descriptor, relPath, {
        provenance: { ...categoryToProvenanceDefaults(category), ...originOf(page) },
        parseNotes: page.truncated ? [onlineTruncationNote(page.originalChars)] : [],
        name: page.title,
      });
    } catch (error) {
      log.warn({ err: errorMessage(error), relPath }, "materials:import-online register threw");
      return refuse("ingest-failed", `登记失败：${errorMessage(error)}${LATER}`);
    }
    if (registered.outcome === "unregistered")
      return refuse("unregistered", "项目未注册（重开项目后 watcher 自愈登记）");
    if (registered.outcome === "rejected") return refuse("ingest-failed", `摄取失败：${registered.reason}${LATER}`);
    const { materialId, outcome } = registered;
    // Outcomes other than "reused" are announced as "imported", while the reply passes the exact
    // outcome on.
    const reason = outcome === "reused" ? "reused" : "imported";
    sendMaterialChanged({ scope, projectId: lane.projectId, materialId, reason });
    const sourcePath = materialSourcePath(scope, relPath);
    return { ok: true, materialId, outcome, name: page.title, sourcePath, truncated: page.truncated };
  };
}

/**
 * An empty author or date becomes undefined, so that an unknown value is not kept as an empty
 * text.
 */
const originOf = ({ finalUrl, author, originDate }: OnlinePage) => ({
  via: "web-fetch",
  url: finalUrl,
  author: author || undefined,
  originDate: originDate || undefined,
});
