import type { BrimelDesktop, ModelRef, ResearchConfigSave } from "@tessary/shared-contracts";
import { answerOrNull, required } from "../../store/desktop-requests";

export const fetchResearchConfig = (desktop: BrimelDesktop) => answerOrNull(() => desktop.loadResearchConfig?.());

/** Fails with the reason for which it was not saved. */
export const saveResearchConfig = async (desktop: BrimelDesktop, config: ResearchConfigSave): Promise<void> =>
  required(desktop.saveResearchConfig)(config);

/** Tries the endpoint that is stored, whatever the form says. */
export const probeDocParserEndpoint = (desktop: BrimelDesktop) =>
  answerOrNull(() => desktop.probeResearchDocParser?.());

export const canaryProbeVisionModel = (desktop: BrimelDesktop, model: ModelRef) =>
  answerOrNull(() => desktop.canaryProbeVision?.(model));
