import { existsSync, mkdirSync, renameSync, statSync } from "node:fs";
import { dirname, join, parse } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Material, MaterialProvenance } from "@tessary/shared-contracts";
import { contentHashOf } from "../../ground/content-hash";
import type { Logger } from "../../ground/logging/process-logger";
import type { ReindexOptions } from "../../story/story-index/embedding-calls";
import { stateOf } from "../../workspace/folder-watching/watch-tree";
import type { IngestFailure, IngestFailureReason } from "./ingestion/ingest-failure";
import type { IngestMaterial } from "./ingestion/ingest-material";
import { hashOfSource, sizeOfSource } from "./ingestion/locate-source";
import { derivedRelPathFor, formatOf, materialSourcePath, normalizeMaterialRelPath } from "./ingestion/source-path";
import { sourceRecord } from "./ingestion/source-record";
import type { Lane } from "./lane";
import { readDerivedText } from "./lanes";
import type { MaterialStore, RegisteredSource } from "./material-store";

export interface RegistrationOptions extends ReindexOptions {
  /** What the author says of it. Undefined says nothing, null that it is not known. */
  provenance?: Partial<MaterialProvenance>;
  name?: string;
  parseNotes?: readonly string[];
}

/** "stem-conflict": the text made from the source would replace that of another one. */
export type RegistrationRefusal = IngestFailureReason | "stem-conflict";

export type MaterialRegistrationResult =
  | { outcome: "registered" | "reused" | "orphaned"; materialId: string }
  /** With an id when the failure is on record. `error` is for the author. */
  | { outcome: "rejected"; reason: RegistrationRefusal; error?: string; materialId?: string }
  | { outcome: "unregistered" };

/** Makes a material searchable when its turn comes. */
export type IndexLater = (materialId: string, options?: ReindexOptions) => void;

/** Waits until no other source is registered whose text would lie in the same place. */
export type SourceTurn = <Result>(lane: Lane, relPath: string, work: () => Promise<Result>) => Promise<Result>;

export interface RegistrationNeeds {
  store: MaterialStore;
  ingestMaterial: IngestMaterial;
  indexLater: IndexLater;
  log: Logger;
}

/** Another try would fail in the same way until the file changes. */
const DURABLE_INGEST_FAILURES: ReadonlySet<string> = new Set(["parse-failed", "scanned", "empty", "too-large"]);

export type Registration = ReturnType<typeof createRegistration>;

/** Takes sources into the register. To be called in the source's turn. */
export function createRegistration({ store, ingestMaterial, indexLater, log }: RegistrationNeeds) {
  /** By material id: how each source looked when it was last registered. */
  const registeredStates = new Map<string, string>();

  const stateOfSource = ({ materialsRoot }: Lane, relPath: string): string | undefined => {
    const stats = statSync(join(materialsRoot, relPath), { throwIfNoEntry: false });
    return stats && stateOf(stats);
  };

  /** The other source, if there is one, whose text lies where that of this one would. */
  const findOwnerOfDerivedText = async (lane: Lane, relPath: string): Promise<string | undefined> => {
    const placeOf = (path: string) => derivedRelPathFor(path).toLowerCase();
    const place = placeOf(relPath);
    const others = store.listSources(lane).filter((other) => other.relPath !== relPath);
    for (const other of others.filter((source) => placeOf(source.relPath) === place)) {
      const size = sizeOfSource(lane, other.relPath);
      if (typeof size === "number" || size.reason !== "missing") return other.relPath;
      await store.setMissingAside(other.materialId);
    }
    return undefined;
  };

  /**
   * The id of one that was renamed or moved: what the author has said of it, corrected in its text and had found in it stays
   * with it.
   */
  const followRenamed = async (lane: Lane, relPath: string): Promise<string | undefined> => {
    const hash = await hashOfSource(lane, relPath);
    const known = hash === undefined ? [] : store.findSourcesByHash(lane, hash);
    const missing = known.find((other) => {
      const size = sizeOfSource(lane, other.relPath);
      return typeof size === "object" && size.reason === "missing";
    });
    if (!missing) return undefined;
    const [formerText = "", text = ""] = [missing.relPath, relPath].map((path) =>
      join(lane.materialsRoot, derivedRelPathFor(path)),
    );
    // Another source may have come in its place, with a text of its own there.
    const owner = await findOwnerOfDerivedText(lane, missing.relPath);
    if (owner === undefined && existsSync(formerText) && !existsSync(text)) {
      mkdirSync(dirname(text), { recursive: true });
      renameSync(formerText, text);
    }
    const stemOf = (path: string) => parse(path).name;
    const name = missing.name === stemOf(missing.relPath) ? stemOf(relPath) : missing.name;
    await store.moveMissing(missing.materialId, lane, relPath, name);
    return missing.materialId;
  };

  /** Of a source that has just been read: another project may have taken the id for its source of that path meanwhile. */
  const idToStore = (lane: Lane, relPath: string, materialId: string, former: RegisteredSource | undefined): string =>
    former ? materialId : store.materialIdAt(lane, relPath);

  const noteFailure = (
    lane: Lane,
    relPath: string,
    plannedId: string,
    { reason, error }: IngestFailure,
    former: RegisteredSource | undefined,
  ): MaterialRegistrationResult => {
    const isStillThere = typeof sizeOfSource(lane, relPath) === "number";
    if (!DURABLE_INGEST_FAILURES.has(reason) || !isStillThere) return { outcome: "rejected", reason, error };
    const materialId = idToStore(lane, relPath, plannedId, former);
    const failed = assembleFailedMaterial(lane, relPath, materialId, { reason, error });
    // A file may be caught half-written, or its parser service be off. When it can be read again and says the same as before,
    // what the author has corrected in its text still holds.
    const provenance = { ...failed.provenance, sourceHash: former?.provenance.sourceHash };
    store.upsertMaterialRow({ ...failed, provenance, contentHash: former?.contentHash ?? failed.contentHash });
    return { outcome: "rejected", reason, error, materialId };
  };

  const register = async (
    lane: Lane,
    relPath: string,
    materialId: string,
    options: RegistrationOptions,
  ): Promise<MaterialRegistrationResult> => {
    const orphaned = async (): Promise<MaterialRegistrationResult> => {
      const missingId = idToStore(lane, relPath, materialId, former);
      await store.setMissingAside(missingId);
      return { outcome: "orphaned", materialId: missingId };
    };
    let isBack = false;
    if (formatOf(relPath) && typeof sizeOfSource(lane, relPath) === "number") {
      const owner = await findOwnerOfDerivedText(lane, relPath);
      if (owner !== undefined) {
        log.warn({ relPath, owner }, "material register: another source has the same derived text - rejected");
        return { outcome: "rejected", reason: "stem-conflict" };
      }
      isBack = store.bringBack(materialId);
      if (!isBack && !store.isRegistered(materialId)) {
        const formerId = await followRenamed(lane, relPath);
        // Meanwhile another project may have taken the new one for its source of that path.
        const ownId = formerId ?? store.materialIdAt(lane, relPath);
        if (ownId !== materialId) return register(lane, relPath, ownId, options);
      }
    }

    const former = store.getRegisteredSource(materialId);
    const ingested = await ingestMaterial(lane, relPath, former);
    // Reading it may have taken minutes, and the author need not have waited.
    const isDeleted = former !== undefined && !store.isRegistered(materialId);
    if (!ingested.ok) {
      if (ingested.reason === "missing") return orphaned();
      return isDeleted ? { outcome: "orphaned", materialId } : noteFailure(lane, relPath, materialId, ingested, former);
    }
    // It may have the name of the one that was here before, and be another text.
    const { isSameSource } = ingested;
    if (isBack && !isSameSource) await store.deleteMaterialRows(materialId);
    const size = sizeOfSource(lane, relPath);
    if (isDeleted || (typeof size === "object" && size.reason === "missing")) return orphaned();

    const storedId = idToStore(lane, relPath, materialId, former);
    store.upsertMaterialRow(withWishes({ ...ingested.material, materialId: storedId }, options));
    // The records of a long novel take tens of milliseconds to write, and again to read.
    await nextTurn();
    if (!former || isBack) {
      const readText = () => readDerivedText(lane, relPath);
      await store.noteReturnToCraft(storedId, { wasAway: isBack && isSameSource, readText });
    }
    indexLater(storedId, options);
    return { outcome: ingested.outcome === "reused" ? "reused" : "registered", materialId: storedId };
  };

  const runRegisterMaterial = async (
    lane: Lane,
    sourceRelPath: string,
    options: RegistrationOptions = {},
  ): Promise<MaterialRegistrationResult> => {
    const relPath = normalizeMaterialRelPath(sourceRelPath);
    if (relPath === undefined) return { outcome: "rejected", reason: "invalid-path" };
    const materialId = store.materialIdAt(lane, relPath);
    const state = stateOfSource(lane, relPath);
    const result = await register(lane, relPath, materialId, options);
    if (state !== undefined && "materialId" in result && result.materialId && result.outcome !== "orphaned") {
      registeredStates.set(result.materialId, state);
    }
    return result;
  };

  /** Whether the file is still the one that was registered, also where another program has given it a new time stamp. */
  const isSameFile = async (lane: Lane, relPath: string, materialId: string): Promise<boolean> => {
    const hash = await hashOfSource(lane, relPath);
    const registered = store.getRegisteredSource(materialId);
    const hasText = existsSync(join(lane.materialsRoot, derivedRelPathFor(relPath)));
    if (hash === undefined || !registered || registered.status === "failed" || !hasText) return false;
    const { provenance } = registered;
    if (provenance.sourceHash !== undefined) return provenance.sourceHash === hash;
    const { mtimeMs } = statSync(join(lane.materialsRoot, relPath), { throwIfNoEntry: false }) ?? { mtimeMs: Infinity };
    const isOlderThanRecord = mtimeMs < Date.parse(provenance.ingestedAt);
    if (isOlderThanRecord) store.updateProvenance(materialId, { ...provenance, sourceHash: hash });
    return isOlderThanRecord;
  };

  return {
    runRegisterMaterial,
    isSameFile,

    /**
     * Nothing for a source that is registered as it is. The application's own imports are noticed like any other change, and
     * to read a source again can cost the author money, and what they have corrected in its text.
     */
    async registerIfChanged(lane: Lane, relPath: string): Promise<MaterialRegistrationResult | undefined> {
      const materialId = store.materialIdAt(lane, relPath);
      const state = stateOfSource(lane, relPath);
      const isKnown = state !== undefined && registeredStates.get(materialId) === state;
      if (isKnown && store.isRegistered(materialId)) return undefined;
      return (await isSameFile(lane, relPath, materialId)) ? undefined : runRegisterMaterial(lane, relPath);
    },
  };
}

function withWishes(material: Material, { provenance = {}, name, parseNotes = [] }: RegistrationOptions): Material {
  const { quality } = material;
  const wishes = Object.fromEntries(Object.entries(provenance).filter(([, value]) => value !== undefined));
  return {
    ...material,
    name: name || material.name,
    provenance: { ...material.provenance, ...wishes },
    quality: { ...quality, parseNotes: [...quality.parseNotes, ...parseNotes] },
  };
}

function assembleFailedMaterial(
  lane: Lane,
  relPath: string,
  materialId: string,
  { reason, error }: Pick<IngestFailure, "reason" | "error">,
): Material {
  return {
    ...sourceRecord(lane, relPath, formatOf(relPath) ?? "txt", { via: "unparsed" }),
    materialId,
    quality: {
      ok: false,
      scanned: reason === "scanned",
      nonUtf8: false,
      parseNotes: [`摄取失败（${reason}）：${error}`],
      charCount: 0,
      chapterDetection: { method: "none", confidence: "low", matchedFormats: [] },
    },
    chapters: [],
    contentHash: contentHashOf(`failed\0${materialSourcePath(lane.scope, relPath)}\0${reason}`),
    status: "failed",
  };
}
