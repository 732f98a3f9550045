import type { ResolvedModel } from "@tessary/shared-contracts";
import type { RequestBody } from "../thinking/thinking-controls";
import { refusalText } from "./endpoint-refusals";

/** What shapes a model's choice of words. Of two that a model does not take together, the later one stays. */
const SAMPLING_FIELDS = ["presence_penalty", "frequency_penalty", "top_p", "temperature"] as const;
type SamplingField = (typeof SAMPLING_FIELDS)[number];

interface Refusal {
  field: SamplingField;
  /** The model refuses the field only in its company. */
  beside?: SamplingField;
}

/** By address and model, for the life of the process. */
const knownRefusals = new Map<string, readonly Refusal[]>();

/**
 * Sends a body without the sampling fields that the model refuses. Which they are only its refusals tell; `mayRepeat`
 * says whether another try can still take the place of the first.
 */
export async function withAcceptedSampling<Reply>(
  { baseUrl, modelId }: ResolvedModel,
  body: RequestBody,
  send: (accepted: RequestBody) => Promise<Reply>,
  mayRepeat: () => boolean = () => true,
): Promise<Reply> {
  const endpoint = `${baseUrl} ${modelId}`;
  const accepted = { ...body };
  for (const { field, beside } of knownRefusals.get(endpoint) ?? []) {
    if (beside === undefined || accepted[beside] !== undefined) delete accepted[field];
  }
  const refusals: Refusal[] = [];
  for (;;) {
    try {
      const reply = await send(accepted);
      // Only now is it certain that the fields were to blame: some endpoints repeat the whole request in every refusal.
      if (refusals.length > 0) knownRefusals.set(endpoint, [...(knownRefusals.get(endpoint) ?? []), ...refusals]);
      return reply;
    } catch (error) {
      const text = refusalText(error);
      const [field, beside] = SAMPLING_FIELDS.filter((name) => accepted[name] !== undefined && text.includes(name));
      if (field === undefined || !mayRepeat()) throw error;
      refusals.push({ field, beside });
      delete accepted[field];
      console.warn(`[model-protocols] endpoint rejected ${field}; retrying once without it (model ${modelId})`);
    }
  }
}
