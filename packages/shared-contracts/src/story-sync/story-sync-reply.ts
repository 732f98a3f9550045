import { z } from "zod";
import { bracketSpan, fencedJsonBlocks } from "../model-replies/json-candidates";
import { type CreativeFieldKey, creativeFieldKeySchema } from "../project-document/creative-fields";
import {
  type FieldPatchEntry,
  type NovelStorySyncPayload,
  novelStorySyncPayloadSchema,
} from "../project-document/field-patches";
import { errorMessage } from "../text/error-message";
import { isFilledText, listOf, recordOf } from "../text/record";
import type { FieldVersions } from "./story-sync-request";

export type StorySyncReply = { ok: true; payload: NovelStorySyncPayload } | { ok: false; reason: string };

export interface StorySyncExpectation {
  runId: string;
  chapterId: string;
  /** The versions that the model was told. A field without one takes any. */
  fieldVersions?: FieldVersions;
}

/** One proposal for something else than a creative field spoils the whole reply; one that is merely unsafe is left out. */
export function parseStorySyncResponse(text: string, expected: StorySyncExpectation): StorySyncReply {
  const block = extractJsonBlock(text);
  if (block === undefined) return refuse("no JSON block in LLM response");
  let reply: unknown;
  try {
    reply = JSON.parse(block);
  } catch (error) {
    return refuse(`JSON parse failed: ${errorMessage(error)}`);
  }

  const { summary, patches } = recordOf(reply) ?? {};
  const proposals = listOf(patches);
  if (!proposals.every((patch) => isCreativeField(recordOf(patch)?.field))) {
    return refuse("patch field not in creative-field whitelist");
  }
  const { runId, chapterId } = expected;
  const checked = novelStorySyncPayloadSchema.safeParse({
    runId,
    chapterId,
    summary: isFilledText(summary) ? summary : "llm story-sync output",
    patches: proposals,
  });
  if (!checked.success) return refuse(`schema validation failed: ${z.prettifyError(checked.error)}`);
  return { ok: true, payload: { ...checked.data, patches: enforcePatchSafety(checked.data.patches, expected) } };
}

/** A reply that begins as JSON is taken whole, so that remarks after it are noticed. */
export function extractJsonBlock(reply: string): string | undefined {
  const text = reply.trim();
  return text.startsWith("{") ? text : (fencedJsonBlocks(text, /^json/i)[0] ?? bracketSpan(text));
}

/** What can be merged into the plan without replacing anything that was written since the model read it. */
export function enforcePatchSafety(
  patches: readonly FieldPatchEntry[],
  { fieldVersions = {} }: Pick<StorySyncExpectation, "fieldVersions">,
): FieldPatchEntry[] {
  return patches
    .filter(
      ({ field, action, data, fieldVersion }) =>
        isCreativeField(field) &&
        action === "merge" &&
        fieldVersion === (fieldVersions[field] ?? fieldVersion) &&
        typeof data === "object" &&
        data !== null,
    )
    .map(({ field, data, fieldVersion }) => ({
      field,
      action: "merge",
      data,
      fieldVersion,
      generatedBy: "story-sync-agent",
    }));
}

const refuse = (reason: string): StorySyncReply => ({ ok: false, reason });

function isCreativeField(field: unknown): field is CreativeFieldKey {
  return creativeFieldKeySchema.safeParse(field).success;
}
