import { dirname } from "node:path";
import { isRecord, type Material } from "@tessary/shared-contracts";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { Lane, LaneDescriptor } from "./lane";
import type { Lanes } from "./lanes";

/** What a page says of the lane that it means. */
export interface LaneInput {
  scope?: Material["scope"];
  projectId?: string;
}

export const filledText = (value: unknown): string | undefined =>
  typeof value === "string" && value.trim() !== "" ? value.trim() : undefined;

export function coerceScopeInput(input: unknown): LaneInput {
  const { scope, projectId } = isRecord(input) ? input : {};
  return { scope: scope === "project" || scope === "global" ? scope : undefined, projectId: filledText(projectId) };
}

export const coerceMaterialIdInput = (input: unknown): string | undefined =>
  isRecord(input) ? filledText(input.materialId) : undefined;

export interface ChannelLane extends Lane {
  /** As the register wants it named. */
  descriptor: LaneDescriptor;
}

export type ResolveChannelLane = ReturnType<typeof createChannelLanes>;

/** The lane in which a page may change files. None for a project that is not registered, or lies where pages may not go. */
export function createChannelLanes(
  { resolveLaneForMaterial }: Pick<Lanes, "resolveLaneForMaterial">,
  { assertSafePath }: Pick<AllowedPaths, "assertSafePath">,
) {
  return ({
    scope,
    projectId = null,
  }: {
    scope: Material["scope"];
    projectId?: string | null;
  }): ChannelLane | undefined => {
    const lane = resolveLaneForMaterial({ scope, projectId });
    if (!lane || scope === "global") return lane && { ...lane, descriptor: { scope: "global" } };
    const projectDir = dirname(lane.materialsRoot);
    try {
      assertSafePath(projectDir);
    } catch {
      return undefined;
    }
    return { ...lane, descriptor: { scope, projectDir } };
  };
}
