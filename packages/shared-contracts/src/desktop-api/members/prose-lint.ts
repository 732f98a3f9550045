import { request } from "../member-kinds";

/** Prose lint. */
export const proseLintMembers = {
  lintScanFull: request("lint:scan-full").as<(input: unknown) => unknown>(),
  lintClassify: request("lint:classify").as<(input: unknown) => unknown>(),
  lintApplyFix: request("lint:apply-fix").as<(input: unknown) => unknown>(),
  lintModelProbe: request("lint:model-probe").as<() => unknown>(),
};
