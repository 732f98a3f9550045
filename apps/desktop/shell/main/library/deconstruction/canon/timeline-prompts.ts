/*
 * Holds the wording and the reply parsing for two questions about story time: one has a book's
 * events labelled with a moment and an order number, the other has a judge decide whether a step
 * back in time was intended. Both user prompts describe an event through the same helper, so the
 * judge sees it as the annotator did, with the annotation added. Each parser is given the ids that
 * were asked about and yields a map by id, or undefined in place of a partial result. The two
 * rejection texts say why a reply was refused and belong to the follow-up attempt.
 */
import { bracketSpan, parseJson } from "@tessary/shared-contracts";
import { z } from "zod";
import { TEXT_ONLY } from "../../../models/model-gateway/text-only";
import { answersByKey, trimmedText } from "./canon-domain";
import type { AnnotatedEvent, StoryTime, TimelineEvent } from "./story-time";

/**
 * Shows the numbering rule in miniature: the flashback e4 gets -10, before the opening's 1, and e9
 * then goes on from e3's 2 to 3, so the excursion leaves the main count alone. Stringifying keeps
 * the example on one line, as the prompt demands of the answer.
 */
const TIMELINE_EXAMPLE = JSON.stringify({
  events: [
    { id: "e0", storyTimeLabel: "头一天", timeOrder: 1 },
    { id: "e3", storyTimeLabel: "当夜", timeOrder: 2 },
    { id: "e4", storyTimeLabel: "十年前", timeOrder: -10, device: "flashback" },
    { id: "e9", storyTimeLabel: "次日", timeOrder: 3 },
  ],
});

export const DECON_P2_TIMELINE_SYSTEM_PROMPT = `你是小说时间线的标注员。全书的事件按读者读到的先后交给你，你标出每一件发生在故事里的什么时候。程序拿你的标注检查时间有没有前后矛盾，标错一处，就会冤枉作者一处。
${TEXT_ONLY}
每个事件写成一个对象：
- id：照抄事件的编号。
- storyTimeLabel：这件事在故事世界里的时刻，六个字以内，如“第三日夜”“十年前”。没有写明的，按前后推一个大概，如“当天”“数月后”。不写章号，不复述事件。
- timeOrder：故事时间的序号，是整数，不带引号。按故事世界里的先后编号，不按讲述的先后。照常往下讲的，序号只升不降；同一时刻的几件事可以同号；回头讲往事，序号要比当时讲到的位置小。从 1 编起，比开头还早的往事用 0 或负数。看不出时间倒退，就当作照常往下讲。
- device：作者有意打乱时间的手法。倒叙、插叙、回忆写 "flashback"，预叙、预示后事写 "flashforward"；一段回忆里的每一件都要写。照常往下讲的没有这一项。
规则：
- 只标给出的编号，不自造。多出一个编号，或者有一个 timeOrder 写成了文字，整份输出作废。
- 每一件都要标，漏掉的在时间线上没有时间。事件最多两百件，标签写长了输出会被截断。
只输出一个纯 JSON 对象 {"events":[…]}，全部写在一行里，不缩进；前后不写说明，不加代码围栏。下面的例子只示范格式：
${TIMELINE_EXAMPLE}`;

export const REJECTED_TIMELINE =
  "注意：上一次输出包含未给出的事件编号或坏形状条目，已被整体拒收。只能对给出的编号作答。";

export const DECON_P2_TIMELINE_REVIEW_SYSTEM_PROMPT = `你是时间线矛盾的裁判。交给你的事件按读者读到的先后排列，每一件的故事时间都比前面讲过的早，又都标了时序手法：flashback 是倒叙、插叙、回忆，flashforward 是预叙。
${TEXT_ONLY}
你对每一处倒退判断：这是作者有意的手法，还是写错了时间。
- 有意的手法：人物在回忆，或者叙述者在补讲往事、预示后事，文字里看得出是回头说的，如“想起”“当年”“多年以前”“后来才知道”。判 true，时间线照常成立。
- 写错了：读起来就是眼前正在发生的事，时间却对不上，例如人已经离开渡口，又在前一天的渡口和人说话。判 false，作者会看到这里有一处矛盾。
规则：
- 每一处写成一个对象：id 照抄编号，带引号；intentional 写 true 或 false，不带引号。
- 给出的编号每个都要判，漏掉的会算成矛盾；不自造编号，多出一个，整份输出作废。
只输出一个纯 JSON 数组，全部写在一行里，不缩进；前后不写说明，不加代码围栏。下面的例子只示范格式：
[{"id":"e4","intentional":true},{"id":"e17","intentional":false}]`;

export const REJECTED_REVIEW = "注意：上一次输出包含未给出的编号或坏形状条目，已被整体拒收。只能对给出的编号作答。";

type LabelOf = (chapterIndex: number) => string;

const placeOf = ({ eventId, chapterIndex, what }: TimelineEvent, shortLabel: LabelOf): string =>
  `${eventId} | ${shortLabel(chapterIndex)} | ${what}`;

export const buildDeconTimelineUserPrompt = (events: readonly TimelineEvent[], shortLabel: LabelOf): string =>
  [
    "【全书事件，按阅读顺序（编号 | 章 | 事件）】",
    ...events.map((event) => placeOf(event, shortLabel)),
    "",
    `共 ${events.length} 个事件。标出每个事件的故事时间，输出 JSON 对象。`,
  ].join("\n");

export const buildDeconTimelineReviewUserPrompt = (stepsBack: readonly AnnotatedEvent[], shortLabel: LabelOf): string =>
  [
    "【待判的时间倒退（编号 | 章 | 事件 | 标注）】",
    ...stepsBack.map((event) => {
      // The judge gets the annotator's own label and order number beside the event, since those
      // are what make it a step back.
      const { device, storyTimeLabel, timeOrder } = event;
      return `${placeOf(event, shortLabel)}，标注装置 ${device} | 标注「${storyTimeLabel}」（序数 ${timeOrder}）`;
    }),
    "",
    `共 ${stepsBack.length} 处倒退。对每一处判断是不是有意为之，输出 JSON 数组。`,
  ].join("\n");

/**
 * A bad id, label or order number fails the item, while an unknown device is caught and becomes
 * undefined, so the event stays but counts as having no device. Fractions are cut toward zero: 2.7
 * becomes 2 and -1.5 becomes -1. A number written as text, such as "3", is refused.
 */
const annotationSchema = z.object({
  id: z.string(),
  storyTimeLabel: trimmedText,
  timeOrder: z.number().transform(Math.trunc),
  device: z.enum(["flashback", "flashforward"]).optional().catch(undefined),
});
/**
 * One failing item fails the whole array, and with it the reply.
 */
const annotationsSchema = z.object({ events: z.array(annotationSchema) });

/** By event. Undefined for a reply that breaks the rules anywhere. */
export function parseDeconTimelineAnnotationResponse(
  reply: string,
  eventIds: ReadonlySet<string>,
): Map<string, StoryTime> | undefined {
  const answer = annotationsSchema.safeParse(parseJson(bracketSpan(reply) ?? "")).data;
  return answer && answersByKey(answer.events, ({ id }) => id, eventIds);
}

const verdictsSchema = z.array(z.object({ id: z.string(), intentional: z.boolean() }));

/** By event, whether the author meant it. Undefined for a reply that breaks the rules anywhere. */
export function parseDeconTimelineReviewResponse(
  reply: string,
  eventIds: ReadonlySet<string>,
): Map<string, boolean> | undefined {
  // This answer is a list, so the span is looked for by its square bracket; the annotation answer
  // is an object and uses the default.
  const answer = verdictsSchema.safeParse(parseJson(bracketSpan(reply, "[") ?? "")).data;
  const verdicts = answer && answersByKey(answer, ({ id }) => id, eventIds);
  return verdicts && new Map([...verdicts].map(([id, { intentional }]) => [id, intentional]));
}
