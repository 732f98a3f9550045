import { dirname } from "node:path";
import type { Material } from "@tessary/shared-contracts";

/** How callers name the materials that all projects share, or those of one project. */
export type LaneDescriptor = { scope: "global" } | { scope: "project"; projectDir: string };

/** Where the materials of a lane lie. */
export interface Lane {
  scope: Material["scope"];
  /** Absolute folder of the source files, with the texts made from them in its folder ".derived". */
  materialsRoot: string;
  /** By which the project is registered; null for the shared lane. */
  projectId: string | null;
}

/** What others read of the registered materials. Nothing for one that is gone or whose record cannot be read. */
export interface MaterialLookup {
  getMaterialRow(materialId: string): Material | undefined;
}

/** Under which local history keeps what is replaced or deleted in the lane. */
export const historyRootOf = ({ scope, materialsRoot }: Lane): string =>
  scope === "project" ? dirname(materialsRoot) : materialsRoot;
