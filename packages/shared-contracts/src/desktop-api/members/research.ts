import type { ResearchConfigSave } from "../../configuration/research-config-save";
import type { DocParserProbe, ResearchConfigView, VisionCanaryReply } from "../../configuration/research-config-view";
import type { ModelRef } from "../../model/model-reference";
import { request } from "../member-kinds";

/** Research. */
export const researchMembers = {
  loadResearchConfig: request("research:load-config").as<() => ResearchConfigView>(),
  saveResearchConfig: request("research:save-config").as<(config: ResearchConfigSave) => void>(),
  probeResearchDocParser: request("research:probe-doc-parser").as<() => DocParserProbe>(),
  canaryProbeVision: request("research:canary-vision").as<(ref: ModelRef) => VisionCanaryReply>(),
};
