import { type BriefEmotionTarget, briefEmotionTargetSchema, givenFields, recordOf } from "@tessary/shared-contracts";

/** The value itself, where it is a text that says something. */
export function nonEmpty(value: unknown): string | undefined {
  return typeof value === "string" && value.trim() !== "" ? value : undefined;
}

/** Field by field the leader's word goes before the Director's; the two coordinates come as a pair from one of them. */
export function compileEmotionTarget(leaderTarget: unknown, directorTarget: unknown): unknown {
  const leader = recordOf(leaderTarget) ?? {};
  // A damaged plan must not keep the chapter from being written; a damaged brief is the leader's to mend.
  const director: BriefEmotionTarget = briefEmotionTargetSchema.safeParse(directorTarget).data ?? {};
  const coordinates = [leader, director].find(({ vad }) => vad !== undefined && vad !== null);
  const target = givenFields({
    emotion: nonEmpty(leader.emotion) ?? nonEmpty(director.emotion),
    emotionEnd: nonEmpty(leader.emotionEnd) ?? nonEmpty(director.emotionEnd),
    steer: nonEmpty(leader.steer) ?? nonEmpty(director.steer),
    vad: coordinates?.vad,
    vadEnd: coordinates?.vadEnd ?? undefined,
  });
  return Object.keys(target).length > 0 ? target : undefined;
}
