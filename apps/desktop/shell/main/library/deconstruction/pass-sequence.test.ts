/*
 * Takes one job through all its steps against scripted answers, with a disturbed text and a
 * restart in between. The first run has to end as stale, the second as done, and no question may
 * have been put twice.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DECON_CRAFT_DIMENSION_IDS } from "@tessary/shared-contracts";
import { afterEach, expect, test } from "vitest";
import { type DeconstructionDesk, openDeconstructionDesk } from "../../../../../../tests/support/deconstruction-desk";
import { answerAboutNovel } from "../../../../../../tests/support/novel-analyst";
import { sampleNovel } from "../../../../../../tests/support/sample-project";
import { passRunners } from "./pass-runners";
import { createPassSequence } from "./pass-sequence";

let desk: DeconstructionDesk;
afterEach(() => desk.close());

// The deepest tier with every dimension puts each conditional step into the sequence.
test("a whole job survives a broken reply to each kind of question, and a text that is corrected and put back", async () => {
  desk = await openDeconstructionDesk({
    tier: "deep",
    dimensions: [...DECON_CRAFT_DIMENSION_IDS, "style"],
    novel: sampleNovel({ chapters: 4, charactersPerChapter: 800 }),
  });
  const { jobId, services, pipelines, library } = desk;
  const notify = () => undefined;
  const { runDeconPassSequence } = createPassSequence({ ...services, pipelines, runners: passRunners, notify });
  const file = join(library.globalRoot, ".derived/小说.md");
  const original = readFileSync(file, "utf8");

  // Holds the system prompts whose first JSON reply has been spoilt already.
  const kinds = new Set<string | undefined>();
  desk.answer = ({ system = "", user }) => {
    // Chapters are being labelled: the next pass meets another text.
    if (system.includes("expositionSpans")) writeFileSync(file, original.replace("。", "！"));
    const reply = answerAboutNovel({ system, user });
    // Only replies that begin like JSON are spoilt, once for each system prompt; plain text passes
    // through untouched.
    if (kinds.has(system) || !/^[{[]/.test(reply)) return reply;
    kinds.add(system);
    // Puts unescaped quotation marks into the first string value, so the reply is no longer valid
    // JSON.
    return reply.replace(/":"/, '":"他说"好"，');
  };
  expect((await runDeconPassSequence(jobId)).status).toBe("stale");
  // With the first text back in place, results stored before the change can hold again.
  writeFileSync(file, original);
  await desk.restart();
  expect(await runDeconPassSequence(jobId)).toEqual({ status: "done" });

  const asked = desk.questions.map(({ system, user }) => `${system}\n${user}`);
  // A repeated pair of prompts would make the set smaller than the list: finished work was then
  // asked for again.
  expect(new Set(asked).size).toBe(asked.length);
  expect(kinds.size).toBeGreaterThan(20);
});
