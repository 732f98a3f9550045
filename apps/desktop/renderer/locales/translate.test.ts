/*
 * Checks the path from a key or a raw message to the words that the author reads. `translate`
 * finds and fills a text, and passes values that give a reason through `errorText`. That function
 * takes a lookup in turn, so the tests hand it one bound to a language. The messages are given as
 * the programs around the window write them, and the expected words come partly from the locale
 * texts themselves. Rewording a text can therefore break the cases that quote it literally.
 */
import { applySettingMdActions, BRIEF_READINESS_GAP, DiskNameViolationError } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { errorText } from "./error-text";
import { resolveLocale } from "./resolve-locale";
import { toldText } from "./told-text";
import { interpolate, type TextValues, translate } from "./translate";

/**
 * Binds a language, which gives the kind of lookup that `errorText` and `toldText` take.
 */
const t = (locale: string) => (key: string, values?: TextValues) => translate(locale, key, values);
const english = (key: string, values?: TextValues) => translate("en-US", key, values);

test("looks up own texts only; whatever has none is shown by its key", () => {
  expect(translate("zh-CN", "nav.setting")).toBe("设定");
  // No texts exist for "fr-FR", so the key is looked up again in English.
  expect(translate("fr-FR", "nav.setting")).toBe("Codex");
  // Names that objects inherit, such as "constructor" and "toString", must not count as texts:
  // `get` accepts own properties only. Whatever is found but is neither a string nor a list also
  // leads back to the key.
  const withoutText = ["agent.role", "agent.role.constructor", "agent.title.x", "agent.title.length", "", "toString"];
  expect(withoutText.map((key) => translate("zh-CN", key))).toEqual(withoutText);
});

test("fills placeholders once, whatever the values hold", () => {
  // The title brings "{count}" and "$&" with it. Both stay as they are, because the text is gone
  // through once and the replacement comes from a function, where "$&" has no special meaning.
  // "{max}" has no value and stays too.
  expect(interpolate("{title}: {count} / {max}", { title: "$& {count}", count: 3 })).toBe("$& {count}: 3 / {max}");
  expect(interpolate("{constructor}", {})).toBe("{constructor}");
  // Only a value that reads "1" takes the first form, so 0 and 21 both take the second.
  const scenes = (n: number) => interpolate("{n} {n|scene is|scenes are} told", { n });
  expect([0, 1, 21].map(scenes)).toEqual(["0 scenes are told", "1 scene is told", "21 scenes are told"]);
});

test("a language without texts is answered in English", () => {
  expect(["zh-CN", "en-US", "fr-FR", ""].map(resolveLocale)).toEqual(["zh-CN", "en-US", "en-US", "en-US"]);
});

test("an error of the agent panel may be a key with a detail", () => {
  const named = english("agent.sessionCreateFailed");
  expect(errorText("agent.sessionCreateFailed: fetch failed", english)).toBe(
    `${named}: ${english("errors.serverUnreachable")}`,
  );
  // Only the first colon parts the key from its detail, so a detail with a colon of its own
  // arrives whole.
  expect(errorText("agent.sessionCreateFailed: no: such folder", english)).toBe(`${named}: no: such folder`);
  expect(errorText("agent.sessionCreateFailed", english)).toBe(named);
  const refused = "agent.fallbackKindAuth: [a/x] auth: HTTP 401: no";
  // The detail names a model and a fault that is known by itself. The known fault replaces the
  // general kind, and "[a/x]" is told as "x".
  expect(errorText(refused, english), "no kind beside the fault itself").toBe(`x: ${english("errors.keyRefused")}`);
  // "odd" is no known fault, so the kind stays in front of it.
  expect(errorText("agent.fallbackKindServer: odd", english)).toBe(`${english("agent.fallbackKindServer")}: odd`);
  const ended = "[a/x] antigravity-cli process exited (code 2) before the turn result: panic: out of memory";
  // Only the frame around the process exit is reworded; what the process said last is kept word
  // for word.
  expect(errorText(`agent.fallbackKindServer: ${ended}`, t("zh-CN"))).toBe("x：agy 中途退出了：panic: out of memory");
});

test("whoever passes on a reason, the author reads it in known words", () => {
  // The caller gives the raw message. `translate` rewords the values named "reason", "error" or
  // "message" before it fills them in.
  const told = translate("zh-CN", "timeline.restoreFailed", { reason: "ENOSPC: no space left on device, write" });
  expect(told).toBe("恢复失败：磁盘已满");
});

// Each row pairs a raw message with a key below `errors`. Several rows overlap, so the narrower
// fault has to win: "fetch failed" alone means an unreachable server, yet with "unknown scheme"
// behind it the address is at fault, and within an interrupted stream the answer is broken.
test.each([
  ["fetch failed", "serverUnreachable"],
  ["fetch failed: unknown scheme", "addressIncomplete"],
  ["Failed to parse URL from 127.0.0.1:11434/v1/models: Invalid URL", "addressIncomplete"],
  ["search: invalid regular expression: Invalid regular expression: /(/i: Unterminated group", "searchPattern"],
  ["Provider request failed with 404", "noServiceThere"],
  [`LLM node "draft-writer-agent" failed after 2 attempts: "好的" is not valid JSON`, "answerUnusable"],
  ["draft-writer 阶段二（写作）失败（parse_failed：Unterminated string in JSON at position 900）", "answerCut"],
  ["Provider answered with something other than a JSON object", "noServiceThere"],
  ["The value of header 'authorization' holds characters that HTTP headers cannot carry", "keyUnsendable"],
  ["Incorrect API key provided: sk-1", "keyRefused"],
  ["HTTP-form key 'Own' is missing its apiKey — fix the key in settings", "keyMissing"],
  ['loop cap (3) reached at "route-review"; forced escalate', "revisedEnough"],
  ["保义通过但段落定位失败（not found），选区在正文中找不到或重复——请重选后重试", "passageMoved"],
  ['tool "chapter_write" requires auto mode', "modeForbids"],
  ["Model ref points to unknown key 'default'", "modelMissing"],
  ["Monthly LLM budget exceeded: spent 2.00 / hard cap 1.00", "budgetSpent"],
  ["circuit open, cooldown 20s left — retry later or check the provider", "providerBusy"],
  ["OpenAI-compatible stream interrupted: fetch failed", "brokenAnswer"],
  ["insufficient_quota: You exceeded your current quota", "accountEmpty"],
  ["No stream event received within 60000ms (first-event timeout)", "noAnswerYet"],
  ["ENOSPC: no space left on device, write", "diskFull"],
  ["EACCES: permission denied, open '/敏感.md'", "writingForbidden"],
  ["Could not find git root for /.", "noVersions"],
  ["status: error\nerrors: chain_run_active|heldBy=s1\n\n本章未能开始：…", "anotherChapterFirst"],
  ["invalid-state", "refused.invalid-state"],
])("a known fault is told in the author's words: %s", (message, key) => {
  expect(errorText(message, english)).toBe(english(`errors.${key}`));
});

test("a reason in prose is no fault of the program", () => {
  // Holds "overloaded" and "insufficient balance" in an ordinary sentence. Single words must not
  // be enough to take it for a fault, while the two messages below, which also say "overloaded",
  // are recognised.
  const reason = "The opening is overloaded with names, and there is insufficient balance between talk and deed";
  expect(errorText(reason, english)).toBe(reason);
  const busy = ["overloaded_error: Overloaded", "The model is currently overloaded with other requests"];
  expect(busy.map((message) => errorText(message, english))).toEqual(busy.map(() => english("errors.providerBusy")));
});

test("a fault keeps the name of its model, and a chain those of all", () => {
  // These refusals are recognised only behind the name of a model in brackets. Without it the same
  // words are returned unchanged.
  const refusals = {
    contentRefused: "Content Exists Risk",
    tooLongForModel: "This model's maximum context length is 8192 tokens. However, your messages resulted in 20000",
    modelGone: "The model `v4` does not exist or you do not have access to it.",
    regionRefused: "Country, region, or territory not supported",
  };
  for (const [key, refusal] of Object.entries(refusals)) {
    // Only the part before the first slash is dropped: "key_001/org/v4" is told as "org/v4".
    expect(errorText(`[key_001/org/v4] ${refusal}`, english)).toBe(`org/v4: ${english(`errors.${key}`)}`);
    expect(errorText(refusal, english), "it may be prose").toBe(refusal);
  }
  // The first reason contains "; " itself, which must not be taken for the border between two
  // models. The result has two parts, one for "x" and one for "y".
  const chain = "Fallback chain exhausted: [a/x] auth: HTTP 401: no; really; [b/y] network: fetch failed";
  expect(errorText(chain, english)).toBe(
    `x: ${english("errors.keyRefused")} / y: ${english("errors.serverUnreachable")}`,
  );
  // The frame naming the node goes and the model stays, but a reason that is not known keeps its
  // own words.
  expect(errorText('node "draft-writer-agent" error: [a/x] 模型不存在', english)).toBe("x: 模型不存在");
  expect(errorText("已有同名文件“敏感.md”", english)).toBe("已有同名文件“敏感.md”");
});

test("what the main process has written is told in the language of the window", () => {
  // Each pair holds a sentence as the main process writes it and a piece of the expected English.
  // Values may be sentences themselves: the empty file within "摄取失败" is translated as well. A name
  // such as "夜{雨}$&" must come through unchanged, though it looks like a placeholder and a
  // replacement pattern.
  const told: [string, string][] = [
    ["Chosen location is outside the projects root — pick a folder inside: /a", "New works are made inside /a."],
    ["标题不能为空", "The title cannot be empty"],
    ["抓取失败：HTTP 401（https://a.b）", "The page could not be loaded: HTTP 401 (https://a.b)"],
    ["名称“夜{雨}$&”已经用过了，请换一个。", "The name “夜{雨}$&” is already taken."],
    ["摄取失败：文件为空：/书/夜.txt", "The material could not be read: The file is empty"],
    ["摄取失败：scanned", "the file is scanned and holds no text"],
    [
      "「第07章-夜」已写入并保存（约 987 字），可以继续下一章了。",
      "Written and saved: 「第07章-夜」 (about 987 characters)",
    ],
    ["第 7 章已写入并保存（约 987 字），可以继续下一章了。", "Written and saved: chapter 7"],
    [new DiskNameViolationError("潮?", "illegal-char").message, "a name can't contain < >"],
    [
      "正文乱码过多，分章挂起（章界待人工校对，检索照常）。",
      "Too much of the text is garbled to find its chapters. You can",
    ],
    ["登记失败：ENOSPC: no space left on device", "The material could not be added: The disk is full"],
    [
      `Brief 未就绪，无法开始写章（needs_chapter_brief）：${BRIEF_READINESS_GAP.needs_chapter_brief}\n场「灯油」还没有归入任何一集`,
      "This chapter cannot be written yet: it has no scenes",
    ],
    ['Subagent "researcher" failed: fetch failed', `did not get it done: ${english("errors.serverUnreachable")}`],
    ["世界状态的物理、认知轴没有读成，这部分记录缺失——可重新提取", "Part of the world state (physical, knowledge)"],
  ];
  // Inside this loop `english` is the expected piece and hides the lookup of that name. Containing
  // it is enough, so the rest of a sentence may be reworded.
  for (const [text, english] of told) expect(errorText(text, t("en-US"))).toContain(english);
  expect(errorText("标题不能为空", t("zh-CN"))).toBe("标题不能为空");
  // Even in Chinese the words can change, because the window tells some sentences differently from
  // how the main process writes them.
  expect(errorText("LLM 兜底内核未装配，分章挂起（章界待人工校对，检索照常）。", t("zh-CN"))).toMatch(
    /^还没有可以用来分章的模型。/,
  );
  // Two things are reworded here: "p1b 第 3 章提取" fits the "p1b" pattern of `QUESTIONS` and becomes
  // the name of that pass, and the reason behind it becomes a refused key of model "x".
  const failed = "p1b 第 3 章提取调用失败：[a/x] auth: HTTP 401";
  expect(errorText(failed, t("zh-CN"))).toBe("逐章提取：模型没有回答（x：密钥被拒绝，请在设置里检查）");
  expect(errorText("canon 装配两次整体拒收（约束式校验失败），不硬给条目", t("en-US"))).toBe(
    english("errors.answerUnusable"),
  );
  // The note stands at the end of an answer that has line breaks of its own. The answer is a value
  // of the sentence and comes back untouched, with only the note translated.
  const answer = "灯灭了。\n\n（回答太长，到这里停下了。）";
  expect(toldText(answer, t("en-US"), "answer.")).toBe("灯灭了。\n\n(The answer was too long and stops here.)");
  // The sentence is known, as the pairs above show, but its name lies outside the group asked for.
  expect(toldText("标题不能为空", t("en-US"), "answer.")).toBeUndefined();
});

test("says in words why a proposal no longer fits its setting document", () => {
  const quoting = (quote: string) => ({ op: "remove_span", anchor: { quote } }) as const;
  const created = { op: "create_file", title: "灯塔", content: "灯" } as const;
  // Four refusals in the order of the expected words: the quote is absent, it occurs twice, the
  // document to create already exists, and the document to change does not.
  const refused = [
    applySettingMdActions("灯，灯", [quoting("雾")]),
    applySettingMdActions("灯，灯", [quoting("灯")]),
    applySettingMdActions("灯，灯", [created]),
    applySettingMdActions(undefined, [quoting("灯")]),
  ];
  // A proposal that was accepted would give false here and so fail the comparison.
  expect(refused.map((answer) => !answer.ok && errorText(answer.reason, t("zh-CN")))).toEqual([
    "文档里没有要修改的这段文字",
    "要修改的这段文字在文档里不止一处",
    "这份文档已经存在",
    "没有这份文档",
  ]);
});
