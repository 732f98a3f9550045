/*
 * Asks a model for portraits of characters on the strength of excerpts from the text, and reads
 * its reply. The system prompt fixes form and rules, the user prompt brings the names with their
 * excerpts, and the parser gives back portraits by name. The parser is strict first and lenient
 * after: the list must have the right shape and hold none but the allowed names, while a bad field
 * inside a portrait costs no more than that field.
 */
import { bracketSpan, parseJson } from "@tessary/shared-contracts";
import { z } from "zod";
import { TEXT_ONLY } from "../../../models/model-gateway/text-only";
import { answersByKey, trimmedText } from "./canon-domain";
import type { CharacterMaterial } from "./character-materials";

/**
 * Stringified without indentation, so that it shows the single line the prompt asks for. The
 * second character has mostly null and an empty list of traits, which shows the model that gaps
 * are a proper answer.
 */
const EXAMPLE = JSON.stringify({
  characters: [
    {
      name: "邱老六",
      identity: "白茅渡的船行老板，田家的债主",
      speechPattern: "先报数目再说事，句尾常带“你算算”",
      traits: [
        { name: "认账不认人", mutability: "immutable", note: "亲侄子欠的也一文不让" },
        { name: "怕官", mutability: "evolvable" },
      ],
      abilities: "心算；听水声辨船重",
      arc: null,
      coreTrauma: null,
      pillars: "欠条必留底；当天的账当天清",
      voiceAnchors: "“一笔一笔都在这儿”",
      antiVoice: "不说“算了”“下回再说”",
      neverDo: "当着外人撕欠条",
    },
    {
      name: "哑巴老秦",
      identity: "渡口的船夫",
      speechPattern: null,
      traits: [],
      abilities: "撑船",
      arc: null,
      coreTrauma: null,
      pillars: null,
      voiceAnchors: null,
      antiVoice: null,
      neverDo: null,
    },
  ],
});

/**
 * The form it asks for is the one the schemas below read: a list in place of a text would end as
 * null there. The example has to stay the last line, because the test of the prompts cuts it out
 * from there.
 */
export const DECON_P2_PORTRAIT_SYSTEM_PROMPT = `你是小说人物档案的整理员。每个角色附有几段他出场时的原文摘录，你据此画出他的肖像，以后写这本书的同人时照着写，人物才不走样。你不续写，也不评价人物写得好不好。
${TEXT_ONLY}
每个角色写成一个对象，name 照抄【角色】后面的名字，不写别名。其余各项只从他自己的摘录里来，摘录看不出的写 null，不编，也不靠你对这本书的印象去补；配角多半是 null，这很正常。摘录里常有别人在场，别把别人的话和事算到他头上。
- identity：一句话说清他是谁
- speechPattern：说话的方式和口头习惯
- traits：性格，是列表，每条有 name 和 mutability，看不出就写 []。mutability 写 "immutable"，是说这一点是他的根本，同人里改了就不是他；写 "evolvable"，是说随着情节可以变。可以另加 note，用一句话写出依据。
- abilities：会什么，有什么本事
- arc：从什么样的人变成什么样的人
- coreTrauma：一直没有过去的那件伤心事
- pillars：他总会做的事，或者一直看重的东西
- voiceAnchors：最像他的用词和句式，从摘录里照抄
- antiVoice：他不会用的说法
- neverDo：他绝不会做的事
规则：
- 写短。一次最多八个人，写长了整份输出会被截断，八个人的肖像都要重来。每项是十到二十字的短语，traits 一到三条。
- 除了 traits，每一项都是一段文字，不是列表；有两点就用“；”隔开。
- 只写给出的名字，每人一条，不添别的人。多出一个名字，整份输出作废。
只输出一个纯 JSON 对象 {"characters":[…]}，全部写在一行里，不缩进；前后不写说明，不加代码围栏。文字里要用引号就写“”，不写英文直引号，也不换行。下面的例子只示范格式，里面的人不要带进答案：
${EXAMPLE}`;

export const REJECTED_PORTRAITS =
  "注意：上一次输出包含未给出的角色名或顶层形状坏劣，已被整体拒收。只能对给出的角色名作答。";

export const buildDeconPortraitUserPrompt = (
  characters: readonly Pick<CharacterMaterial, "canonical" | "aliases" | "quotes">[],
): string =>
  [
    "以下是各个角色出场时的原文摘录。肖像只以这些摘录为依据，不引入摘录以外的内容。",
    ...characters.flatMap(({ canonical, aliases, quotes }) => [
      `【角色】${canonical}${aliases.length > 0 ? `（别名：${aliases.join("、")}）` : ""}`,
      ...(quotes.length > 0 ? quotes.map((quote, at) => `  摘录${at + 1}：${quote}`) : ["  （无摘录）"]),
    ]),
    "",
    `共 ${characters.length} 个角色。给每个角色输出一个肖像 JSON 对象。`,
  ].join("\n");

const phrase = trimmedText.nullable().catch(null);
/**
 * A trait without a name, or with another word for mutability, is refused as a whole; a bad note
 * is merely left off.
 */
const traitSchema = z.object({
  name: trimmedText,
  mutability: z.enum(["immutable", "evolvable"]),
  note: trimmedText.optional().catch(undefined),
});
/**
 * Each field falls back to null or an empty list, so parsing any object succeeds. The name is not
 * among the fields and is stripped; it lives on as the key of the map.
 */
const portraitSchema = z.object({
  identity: phrase,
  speechPattern: phrase,
  traits: z
    .array(z.unknown())
    .catch([])
    .transform((traits) => traits.flatMap((trait) => traitSchema.safeParse(trait).data ?? [])),
  abilities: phrase,
  arc: phrase,
  coreTrauma: phrase,
  pillars: phrase,
  voiceAnchors: phrase,
  antiVoice: phrase,
  neverDo: phrase,
});
export type Portrait = z.output<typeof portraitSchema>;

/**
 * Loose, because a plain object schema would strip the fields that portraitSchema reads
 * afterwards. One character without a usable name fails the whole reply.
 */
const replySchema = z.object({
  characters: z.array(z.looseObject({ name: trimmedText })),
});

/** Undefined for a reply that speaks of anybody else. */
export function parseDeconPortraitResponse(
  reply: string,
  allowedNames: ReadonlySet<string>,
): Map<string, Portrait> | undefined {
  const answer = replySchema.safeParse(parseJson(bracketSpan(reply) ?? "")).data;
  const characters = answer && answersByKey(answer.characters, ({ name }) => name, allowedNames);
  return characters && new Map([...characters].map(([name, fields]) => [name, portraitSchema.parse(fields)]));
}
