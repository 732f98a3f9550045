import {
  type BriefEmotionTarget,
  briefEmotionTargetSchema,
  givenFields,
  recordOf,
  textUnlessBlank,
} from "@tessary/shared-contracts";

/** Field by field the leader's word goes before the Director's; the two coordinates come as a pair from one of them. */
export function compileEmotionTarget(leaderTarget: unknown, directorTarget: unknown): unknown {
  const leader = recordOf(leaderTarget) ?? {};
  // A damaged plan must not keep the chapter from being written; a damaged brief is the leader's to mend.
  const director: BriefEmotionTarget = briefEmotionTargetSchema.safeParse(directorTarget).data ?? {};
  const coordinates = [leader, director].find(({ vad }) => vad !== undefined && vad !== null);
  const target = givenFields({
    emotion: textUnlessBlank(leader.emotion) ?? textUnlessBlank(director.emotion),
    emotionEnd: textUnlessBlank(leader.emotionEnd) ?? textUnlessBlank(director.emotionEnd),
    steer: textUnlessBlank(leader.steer) ?? textUnlessBlank(director.steer),
    vad: coordinates?.vad,
    vadEnd: coordinates?.vadEnd ?? undefined,
  });
  return Object.keys(target).length > 0 ? target : undefined;
}
