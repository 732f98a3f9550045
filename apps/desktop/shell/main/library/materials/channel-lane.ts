import { dirname } from "node:path";
import { type Material, recordOf, trimmed } from "@tessary/shared-contracts";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { Lane, LaneDescriptor } from "./lane";
import type { Lanes } from "./lanes";

/** What a page says of the lane that it means. */
export interface LaneInput {
  scope?: Material["scope"];
  projectId?: string;
}

export function coerceScopeInput(input: unknown): LaneInput {
  const { scope, projectId } = recordOf(input) ?? {};
  const isKnown = scope === "project" || scope === "global";
  return { scope: isKnown ? scope : undefined, projectId: trimmed(projectId) || undefined };
}

export const coerceMaterialIdInput = (input: unknown): string | undefined =>
  trimmed(recordOf(input)?.materialId) || undefined;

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
