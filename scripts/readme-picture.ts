/*
 * Takes the picture of the writing page: it starts the built application in a temporary home, with
 * a local model server that gives scripted answers, and asks for the last chapter of a sample
 * project. All replies and the stored key are in place before the application starts. The
 * screenshot follows once the final review and the closing answer are visible.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { loadAgentPrompt, setPromptsBaseDir } from "../packages/desktop-agent/src/model-calls/agent-prompts";
import { DEFAULT_TESSARY_PROMPT } from "../packages/desktop-agent/src/runtime/default-prompt";
import { startBuiltApplication, temporaryHome } from "../tests/support/built-application";
import { ACCEPTED, playChapterRoles } from "../tests/support/chapter-roles";
import { type ModelServer, type ScriptedReply, startModelServer } from "../tests/support/model-server";
import { openProject } from "../tests/support/project-in-window";
import { makeSampleProject } from "../tests/support/sample-project";
import { storeModelKey } from "../tests/support/stored-model-key";

const CHAPTER = `雾压得低，船头的灯只照得见三尺水。

宋闻坐在舱口，把两张信纸并排摊在膝上。一张是从铜铃里抠出来的，一张是祝小满从账本夹层里翻出来的，撕口都不齐。

“对不上。”他说。

“你拿反了。”祝小满伸手把下面那张转了个个儿。

撕口咬住了。中间还缺米粒大的一块，正好缺在落款的地方。

罗英在船尾喊：“再有一炷香就靠岸！岸上有灯，不止一盏！”

宋闻没有抬头。他把铜铃凑到耳边。铃里还是那句话，是个男人的声音，隔着很厚的水：“别让他上船。”

“说的是谁？”祝小满问。

“说的是我。”

祝小满把账本压在信上，免得风吹跑了。

“那也晚了。”她说，“你上船一个月零四天，饭钱还没结。”

船身一震，缆绳抛了出去。岸上没有人接。`;

const REVIEW = {
  verdict: "pass",
  summary: "对信一场收在动作上，祝小满一句话就见了性子。缺的那块落款，正好把人带进下一章。",
  reasons: [],
  dimensions: [],
};

const DIRECTOR_ANSWER = "船上只演一件事：把信对上。缺的那块先不给读者看。";
const LEADER_ANSWER = "写好了，等你审。两张信纸对上了，落款缺的那一块留到下一章。";

// Has to come before the prompt is loaded. The path depends on the working directory, as does that
// of the picture.
setPromptsBaseDir(join(process.cwd(), "apps/desktop/resources/prompts"));
const director = (await loadAgentPrompt("director-agent")).system.trim();
const home = temporaryHome();
const folder = join(home, "Documents", "Tessary", "雾江灯谱");
const project = makeSampleProject({ folder, chapters: 12 });
const server = await startModelServer();
/**
 * Stands in until `playChapterRoles` hands over its own function.
 */
let answerForRole: Parameters<ModelServer["answer"]>[0] = () => undefined;
const roles = await playChapterRoles({
  ...server,
  // Catches the function that answers for the chapter roles instead of giving it to the server,
  // because the server's answer below has to tell two more agents apart first.
  answer: (choose) => {
    answerForRole = choose;
  },
});
roles.replies["brief-reviewer-agent"] = [
  JSON.stringify({ verdict: "pass", summary: "一场戏，一件事，能写得很紧。", findings: [] }),
];
roles.replies["draft-writer-agent"] = [JSON.stringify({ title: "靠岸", text: CHAPTER })];
roles.replies["multi-review-agent"] = [JSON.stringify(REVIEW)];
roles.replies["route-agent"] = [ACCEPTED];
const episodeId = project.episode_outlines?.at(-1)?.id;
/** Of the one whom the others answer to. */
const steps: ScriptedReply[] = [
  { toolCalls: [{ name: "write_chapter", input: { episodeId, chapterBrief: { goal: "船靠岸之前把信对上" } } }] },
  LEADER_ANSWER,
];
// The start of the prompt shows who is asking. The first agent gets the tool call, then its
// closing answer, and a short "好的。" for any further request; what neither prompt matches goes to
// the chapter roles.
server.answer((request) =>
  request.prompt.startsWith(DEFAULT_TESSARY_PROMPT)
    ? (steps.shift() ?? "好的。")
    : request.prompt.startsWith(director)
      ? DIRECTOR_ANSWER
      : answerForRole(request),
);
storeModelKey(home, server);
const application = await startBuiltApplication({ home });
try {
  const { page } = application;
  await page.setViewportSize({ width: 1440, height: 900 });
  await openProject(page, folder);
  const composer = page.getByPlaceholder("向 Agent 提问");
  await composer.fill("写最后一章：船靠岸之前，把两张信纸对上。");
  await composer.press("Enter");
  await page.getByRole("button", { name: "到写作页处理" }).click();
  await page.getByRole("region", { name: "终稿审阅" }).waitFor();
  // This is the second scripted step, so it appears only after the request that follows the tool
  // call.
  await page.getByText(LEADER_ANSWER).waitFor();
  // Otherwise the picture could be taken before the page's fonts have loaded.
  await page.evaluate(() => document.fonts.ready);
  await page.screenshot({ path: "docs/writing-page.png", animations: "disabled" });
} finally {
  // The application ends before its home is deleted; the retries help where files are still held
  // for a moment.
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
}
