import { batchesOf } from "@tessary/shared-contracts";
import { askInBatches } from "../pass-frame/ask-in-batches";
import { type BuildDomain, type CanonDraft, type CanonUnit, callDeconP2LlmParsed, countIn } from "./canon-domain";
import { type CharacterMaterial, collectCharacterMaterials } from "./character-materials";
import {
  buildDeconPortraitUserPrompt,
  DECON_P2_PORTRAIT_SYSTEM_PROMPT,
  type Portrait,
  parseDeconPortraitResponse,
  REJECTED_PORTRAITS,
} from "./portrait-prompt";

const DECON_P2_PORTRAIT_BATCH_SIZE = 8;
const DECON_P2_PORTRAIT_MAX_TOKENS = 4096;
const DECON_P2_MENTION_CHAPTERS_HEAD = 8;
const DECON_P2_MENTION_CHAPTERS_TAIL = 8;

/** Everybody who has a place in the text, with a portrait where the model could draw one. */
export const assembleCharacterDomain: BuildDomain = async (canon, { book, facts, entities }) => {
  const materials = await collectCharacterMaterials(entities, facts, book.derived);
  const anchored = materials.filter(({ anchors }) => anchors.length > 0);
  const batches = batchesOf(anchored, DECON_P2_PORTRAIT_BATCH_SIZE);
  if (batches.length > 0) {
    const { jobId, deps } = canon.unit.pass;
    deps.log.info({ jobId, characters: anchored.length, calls: batches.length }, "decon p2: drawing portraits");
  }
  const replies = await askInBatches(canon.unit, batches, (batch) => drawPortraits(canon, batch));
  return batches.flatMap((batch, at) => batch.map((character) => entryOf(character, replies[at])));
};

/** Undefined when there are none to be had. Only the budget ends the pass: people without a portrait are of use too. */
async function drawPortraits(
  { unit, audit }: CanonUnit,
  batch: readonly CharacterMaterial[],
): Promise<Map<string, Portrait> | undefined> {
  const names = new Set(batch.map(nameInReply));
  const answer = await callDeconP2LlmParsed(unit, {
    slot: "extraction",
    system: DECON_P2_PORTRAIT_SYSTEM_PROMPT,
    user: buildDeconPortraitUserPrompt(batch),
    maxTokens: DECON_P2_PORTRAIT_MAX_TOKENS,
    parse: (reply) => parseDeconPortraitResponse(reply, names),
    correction: REJECTED_PORTRAITS,
  });
  if (answer.ok) return answer.reply;
  if (answer.kind === "budget-capped") throw unit.endOn(answer);
  countIn(audit, "portraitDegradedCharacters", batch.length);
  const { jobId, deps } = unit.pass;
  const warning = "decon p2: portrait batch failed - degrading to code-only character entries (portrait fields empty)";
  deps.log.warn({ jobId, batchSize: batch.length, message: answer.note }, warning);
  return undefined;
}

/** The chapters have a name as their reply wrote it, now and then with a blank beside it. */
const nameInReply = ({ canonical }: CharacterMaterial): string => canonical.trim();

function entryOf(character: CharacterMaterial, portraits: ReadonlyMap<string, Portrait> | undefined): CanonDraft {
  const { canonical, aliases, anchors, mentionChapters, mentionEntries, relationships } = character;
  const portrait = portraits?.get(nameInReply(character));
  return {
    name: canonical,
    payload: {
      evidence: "inferred",
      aliases,
      mentions: { ...capMentionChapters(mentionChapters), entries: mentionEntries },
      relationships,
      ...(portrait && { portrait }),
      ...(!portraits && { portraitDegraded: true }),
    },
    anchors,
  };
}

/** A hero is met in thousands of chapters: the first and the last of them say enough. */
function capMentionChapters(chapters: readonly number[]): { chapters: number[]; total: number } {
  const inOrder = chapters.toSorted((a, b) => a - b);
  const total = inOrder.length;
  if (total <= DECON_P2_MENTION_CHAPTERS_HEAD + DECON_P2_MENTION_CHAPTERS_TAIL) return { chapters: inOrder, total };
  const head = inOrder.slice(0, DECON_P2_MENTION_CHAPTERS_HEAD);
  return { chapters: [...head, ...inOrder.slice(-DECON_P2_MENTION_CHAPTERS_TAIL)], total };
}
