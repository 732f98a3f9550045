/*
 * Drives the scripted answerer in two ways. The first test feeds it to the real deconstruction
 * passes, walks them in the order that the deep tier lays down, then walks them again on the same
 * job. The second sends one chat request through the model client to a local server, in two
 * protocols, and checks which part of the prompt was read.
 */
import { generateText } from "@tessary/model-protocols";
import { DECON_DIMENSION_IDS } from "@tessary/shared-contracts";
import { expect, onTestFinished, test } from "vitest";
import { passRunners } from "../../apps/desktop/shell/main/library/deconstruction/pass-runners";
import { buildDeconPhaseSteps } from "../../apps/desktop/shell/main/library/deconstruction/pass-sequence";
import { openDeconstructionDesk } from "./deconstruction-desk";
import { startModelServer } from "./model-server";
import { answerAboutNovel, novelAnalyst } from "./novel-analyst";
import { sampleNovel } from "./sample-project";

/**
 * In pino's numbering warn is 40, error 50 and fatal 60, so comparing with this catches all three.
 */
const WARNING = 40;
const novel = sampleNovel({ chapters: 6, charactersPerChapter: 1200 });

test.each([
  ["blank lines", novel],
  ["single line breaks", novel.replace(/\n\n+/g, "\n")],
])("answers every question about a novel with %s so that nothing is dropped or paid for twice", async (_, text) => {
  const dimensions = [...DECON_DIMENSION_IDS];
  const desk = await openDeconstructionDesk({ novel: text, tier: "deep", dimensions });
  onTestFinished(desk.close);
  desk.answer = (question) => answerAboutNovel(question);
  const { jobId, deps, library } = desk;
  library.provider.model = "embed-1";
  const runAllPasses = async () => {
    for (const step of buildDeconPhaseSteps(dimensions, "deep")) {
      if ("gate" in step) continue;
      const result = await ("dimension" in step
        ? passRunners.p4?.(jobId, deps, step.dimension)
        : passRunners[step.pass]?.(jobId, deps));
      // A pass without a runner gives undefined, which spreads to nothing, so the absent status
      // fails the match. With the pass named on both sides, a failure tells which step it was.
      expect({ pass: step.pass, ...result }).toMatchObject({ pass: step.pass, status: "done" });
      // Whatever is dropped from a reply, or asked again, is warned of.
      expect(desk.logged.filter(({ level }) => Number(level) >= WARNING)).toEqual([]);
    }
  };
  await runAllPasses();
  const asked = desk.questions.length;
  // The same job runs a second time, and the count taken before must not grow: finished work has
  // to be found again, not asked for.
  await runAllPasses();
  expect(desk.questions).toHaveLength(asked);
});

test.each(["openai-compatible", "anthropic-compatible"] as const)(
  "reads what it is asked about, and not the example in the instructions: %s",
  async (protocol) => {
    const server = await startModelServer();
    onTestFinished(server.close);
    server.answer(novelAnalyst());
    const model = {
      keyId: "k",
      modelId: "m",
      protocol,
      baseUrl: server.address,
      apiKey: "s",
      capability: "text",
    } as const;
    // The field name in the system message selects the answer, while the marked paragraph beside
    // it is a decoy. Had it been read, a range from 1 to 2 would turn up.
    const { text } = await generateText(model, {
      model: "m",
      messages: [
        { role: "system", content: "foreshadowPlanted：【P1】裴无咎来了。" },
        { role: "user", content: "【P7】宋闻把帘子放了下来。" },
      ],
    });
    expect(JSON.parse(text)).toMatchObject({ entities: [{ name: "宋闻", paraRange: { start: 7, end: 8 } }] });
  },
);
