/*
 * Reads the two hashes that tie a job to its text, and tells whether they still match. A material
 * id leads to its registered source, which gives the content hash, and to its lane, where the
 * derived text is hashed on a text thread. Hashes of derived texts are kept in a map that belongs
 * to one call of `createFingerprints`, so that an unchanged file costs only a `stat`.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { DeconJob } from "@tessary/shared-contracts";
import type { TextThreads } from "../../../ground/text-thread/text-threads";
import { derivedRelPathFor } from "../../materials/ingestion/source-path";
import type { Lane } from "../../materials/lane";
import { readDerivedBytes, relInMaterialsOfSourcePath } from "../../materials/lanes";
import type { Materials } from "../../materials/materials";
import { derivedHashJob } from "./derived-hash-job";

/** Tie a job to the very text that it analyses. */
export type DeconFingerprints = Pick<DeconJob, "materialContentHash" | "derivedHash">;

/** Null when the material is gone, or its text cannot be read. */
export type ReadDeconFingerprints = (
  materialId: string,
) => DeconFingerprints | null | Promise<DeconFingerprints | null>;

export interface FingerprintsNeeds {
  materials: Pick<Materials["materialIndexer"], "getRegisteredSource" | "resolveLaneForMaterial">;
  textThreads: Pick<TextThreads, "run">;
}

export const STALE_NOTE = "材料双指纹失配（原件或派生 .md 已变更）——锚点整体漂移，须确认重跑";

export const DERIVED_HASH_CACHE_LIMIT = 32;

/**
 * One differing hash is enough: the derived text can change while the original stays the same, and
 * the other way round.
 */
export const deconFingerprintMismatch = (job: DeconFingerprints, current: DeconFingerprints): boolean =>
  job.materialContentHash !== current.materialContentHash || job.derivedHash !== current.derivedHash;

export function createFingerprints({ materials, textThreads }: FingerprintsNeeds) {
  /** By absolute path. A text that changes without another time or size is taken for the same. */
  const known = new Map<string, { modifiedAt: number; size: number; hash: string }>();

  const readDerivedHashCached = async (lane: Lane, relPath: string): Promise<string | undefined> => {
    const file = join(lane.materialsRoot, derivedRelPathFor(relPath));
    const found = await stat(file).catch(() => undefined);
    if (!found) {
      // Drops the hash of a file that cannot be found, so that it holds no place in the map.
      known.delete(file);
      return undefined;
    }
    const cached = known.get(file);
    // Without an entry the first comparison is `undefined` against a number, so it fails and the
    // text is hashed.
    if (cached?.modifiedAt === found.mtimeMs && cached.size === found.size) return cached.hash;
    const bytes = await readDerivedBytes(lane, relPath);
    if (!bytes) return undefined;
    const hash = await textThreads.run(derivedHashJob, bytes);
    // The map is emptied whole instead of dropping its oldest entry. With 32 entries, the next
    // hash to be stored leaves just itself.
    if (known.size >= DERIVED_HASH_CACHE_LIMIT) known.clear();
    // Time and size are those from before the read. If the file changes in between, the next
    // `stat` differs from them and the text is hashed again.
    known.set(file, { modifiedAt: found.mtimeMs, size: found.size, hash });
    return hash;
  };

  const readDeconCurrentFingerprints = async (materialId: string): Promise<DeconFingerprints | null> => {
    const material = materials.getRegisteredSource(materialId);
    const relPath = material && relInMaterialsOfSourcePath(material);
    const lane = material && materials.resolveLaneForMaterial(material);
    if (!lane || relPath === undefined) return null;
    const derivedHash = await readDerivedHashCached(lane, relPath);
    return derivedHash === undefined ? null : { materialContentHash: material.contentHash, derivedHash };
  };

  return { readDerivedHashCached, readDeconCurrentFingerprints };
}
