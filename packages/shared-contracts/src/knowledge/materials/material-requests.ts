import type { Refused } from "../../record-rules/refused";
import type { MaterialChapterConfidence, MaterialChapterMethod } from "../../text-segments/chapter-split";
import type { MaterialOnlineCategory } from "./material-limits";
import type { Material, MaterialProvenance, MaterialQuality } from "./material-records";

// What pages and main process say to each other about reference materials.

/** The materials of one project, or the library that all projects share. */
export type MaterialLane = { scope: "project"; projectId: string } | { scope: "global" };

/** A material as lists show it. */
export interface MaterialSummary
  extends Pick<Material, "materialId" | "scope" | "projectId" | "kind" | "name" | "format" | "status">,
    Pick<MaterialProvenance, "medium" | "tier" | "author" | "lang" | "originDate" | "sourcePath" | "ingestedAt">,
    Pick<MaterialQuality, "charCount" | "scanned" | "nonUtf8" | "parseNotes"> {
  chapterCount: number;
  chapterMethod: MaterialChapterMethod;
  chapterConfidence: MaterialChapterConfidence;
}

/** A path is null when its place cannot be told, for instance because the material's project is not registered. */
export interface MaterialDetail {
  material: Material;
  /** The extracted text, a Markdown file. */
  derivedAbsPath: string | null;
  sourceAbsPath: string | null;
}

/** "orphaned": the file was gone before it could be read. */
export type MaterialRegistration = "registered" | "reused" | "orphaned";

export type MaterialImportRejection =
  | "batch-overflow"
  | "unsupported-format"
  | "missing"
  | "sensitive"
  | "too-large"
  /** Another file of the lane has the same name with another ending. */
  | "stem-conflict";

export type MaterialImportInput = MaterialLane & { absolutePaths: string[] };
export interface MaterialImportResult {
  ok: true;
  /** `relPath` lies in the lane's folder. */
  imported: { name: string; relPath: string; materialId: string | null; outcome: MaterialRegistration }[];
  rejected: { name: string; kind: MaterialImportRejection }[];
  /** Where `reason` holds a code, `error` says the same in the author's words. */
  failed: { name: string; relPath: string; reason: string; error?: string; isTriedAgain: boolean }[];
}
export type MaterialImportReply = MaterialImportResult | Refused<"invalid-input" | "unregistered" | "operation-failed">;

export type MaterialDeletionReply =
  | { ok: true; removedSourceFile: boolean; removedDerivedFile: boolean }
  | Refused<"invalid-input" | "not-found" | "operation-failed">;

export type MaterialReingestReply =
  | { ok: true; outcome: MaterialRegistration; materialId: string }
  | Refused<"invalid-input" | "not-found" | "unregistered" | "operation-failed">;

/** What is missing stays; null and an empty text clear. */
export type MaterialProvenancePatch = Partial<
  Pick<MaterialProvenance, "medium" | "tier" | "author" | "lang" | "originDate" | "description">
>;
export type MaterialUpdateReply =
  | { ok: true; material: Material }
  | Refused<"invalid-input" | "invalid-patch" | "not-found" | "operation-failed">;

export interface OnlineSourceQuery {
  query: string;
  limit?: number;
}
export interface OnlineSourceHit {
  title: string;
  url: string;
  snippet: string;
  /** "web", or "wiki:" and the site. */
  source: string;
  categoryHint?: MaterialOnlineCategory;
}

export type OnlineImportInput = MaterialLane & { url: string; category: MaterialOnlineCategory };
export type OnlineImportReply =
  | {
      ok: true;
      materialId: string;
      outcome: MaterialRegistration;
      /** The page's title. */
      name: string;
      sourcePath: string;
      /** The page's text was longer than an import keeps. */
      truncated: boolean;
    }
  | Refused<
      | "invalid-input"
      | "unregistered"
      | "stem-conflict"
      | "bad-url"
      | "fetch-failed"
      | "empty-content"
      | "oversize"
      | "ingest-failed"
    >;

export interface MaterialChangedEvent {
  scope: Material["scope"];
  /** Null for the global lane. */
  projectId: string | null;
  /** Missing when the whole lane changed. */
  materialId?: string;
  reason:
    | "imported"
    | "deleted"
    | "reingested"
    | "reindexed"
    | "provenance-updated"
    | "name-updated"
    | "reused"
    /** Another program, or the author with it, put a file there that cannot be read. */
    | "unread";
  /** The file and why, for the author. */
  unread?: { name: string; error: string };
}
