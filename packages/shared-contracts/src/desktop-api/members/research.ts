import { request } from "../member-kinds";

/** Research. */
export const researchMembers = {
  loadResearchConfig: request("research:load-config").as<() => unknown>(),
  saveResearchConfig: request("research:save-config").as<(config: unknown) => unknown>(),
  probeResearchDocParser: request("research:probe-doc-parser").as<() => unknown>(),
  canaryProbeVision: request("research:canary-vision").as<(ref: unknown) => unknown>(),
};
