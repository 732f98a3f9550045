import {
  bracketSpan,
  deconEntityTypeSchema,
  deconInfoGapTypeSchema,
  isRecord,
  parseJson,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { citation, readCitedItems, writtenText } from "../pass-frame/cited-items";

/** Entities are stored by name, and half of an emoji or rare character would be stored as something else. */
const entityName = writtenText.refine((name) => !/\p{Surrogate}/u.test(name));

const itemSchemas = {
  entities: z.object({ name: entityName, type: deconEntityTypeSchema, ...citation }),
  events: z.object({ what: writtenText, kernel: z.literal(true).optional().catch(undefined), ...citation }),
  relationshipEdges: z.object({ from: writtenText, to: writtenText, kind: writtenText, ...citation }),
  foreshadowPlanted: z.object({ hint: writtenText, ...citation }),
  infoGap: z.object({ type: deconInfoGapTypeSchema, ...citation }),
};

/** Undefined when there is no synopsis; of the lists whatever can be used is taken. */
export function parseDeconFactsSegmentResponse(reply: string) {
  const answer = parseJson(bracketSpan(reply) ?? "");
  if (!isRecord(answer)) return undefined;
  const synopsis = writtenText.safeParse(answer.synopsis).data;
  if (synopsis === undefined) return undefined;
  const { lists, ...counts } = readCitedItems(answer, itemSchemas);
  return { output: { synopsis, ...lists }, ...counts };
}

const DECON_P1B_SYNOPSIS_MAX_SENTENCES = 3;

/** One synopsis from those of the parts of a chapter. */
export function capDeconSynopsisToContract(parts: readonly string[]): { synopsis: string; droppedSentences: number } {
  const sentences = parts
    .join("\n")
    .split(/(?<=[。！？!?])|\n/)
    .map((sentence) => sentence.trim())
    .filter(Boolean);
  const kept = sentences.slice(0, DECON_P1B_SYNOPSIS_MAX_SENTENCES);
  return { synopsis: kept.join(""), droppedSentences: sentences.length - kept.length };
}
