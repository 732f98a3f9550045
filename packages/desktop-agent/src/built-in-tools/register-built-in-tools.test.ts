/*
 * Checks rules that hold across the whole tool catalogue rather than in one tool: order, matching
 * parameters, refusal of bad arguments and size. The tests share the module-wide registry, which
 * is filled once before them.
 */
import { beforeAll, expect, it } from "vitest";
import { z } from "zod";
import { findToolLack } from "../chapter-chain/writer/research-tools";
import { estimateTokens } from "../context/token-budget";
import { CATALOGUE_ORDER } from "../contracts/tool-ids";
import { appendToolDescriptions } from "../loop/system-prompt";
import { estimateToolTokens } from "../model-calls/request-payload";
import { toolRegistry } from "../tools/tool-registry";
import { registerBuiltinTools } from "./register-built-in-tools";

beforeAll(registerBuiltinTools);

// The comparison covers order as well as content, so a tool missing on either side or out of place
// fails.
it("shows models every tool at its place of the catalogue", () => {
  expect(toolRegistry.ids()).toEqual(CATALOGUE_ORDER);
});

it("gives whoever researches a chapter all tools or none", () => {
  expect(findToolLack()).toBeUndefined();
});

it("lets a change hold at once only where a tool offers it, and never without a second look", () => {
  // Gives the ids of tools whose top-level parameters include the name, in registry order.
  const offering = (name: string) =>
    toolRegistry.all().flatMap(({ id, parameters }) => {
      // The input side is what a caller may send; a schema without properties offers nothing.
      const { properties = {} } = z.toJSONSchema(parameters, { io: "input" });
      return name in properties ? [id] : [];
    });
  expect(offering("autoApply")).toEqual([
    "story_decisions_update",
    "arc_ledger_update",
    "growth_curve_update",
    "pacing_curve_update",
    "emotion_curve_update",
    "episode_outlines_update",
    "creative_brief_update",
    "creative_preferences_update",
    "author_profile_update",
    "asset_cards_update",
    "setting_md_update",
    "story_sync_apply",
  ]);
  // A tool that takes one of the two parameters without the other breaks this equality.
  expect(offering("selfReviewConfirmed")).toEqual(offering("autoApply"));
});

it("refuses a call whose arguments were cut off", async () => {
  const local = toolRegistry.all().filter(({ id }) => toolRegistry.getLocalToolDefinition(id));
  const context = { sessionId: "none", projectPath: "/none", abort: new AbortController().signal };
  // The first lists what there is, the second names all that it can do without, and the third leaves it to its handler.
  const ownWay = ["skill", "start_batch", "outline_update"];
  for (const { id, parameters, execute } of local) {
    // An empty object stands for a call cut off before its first argument. Where the schema
    // accepts it, the call is valid and proves nothing here.
    if (parameters.safeParse({}).success || ownWay.includes(id)) continue;
    expect(await execute({}, context), id).toMatchObject({ output: expect.stringMatching(/^Error: /) });
  }
});

it("leaves most of a model's window to the story", () => {
  const tools = toolRegistry.all();
  expect(estimateToolTokens(tools) + estimateTokens(appendToolDescriptions("", tools))).toBeLessThan(40_000);
});
