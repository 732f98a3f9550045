/*
 * Checks the tools offered to the command-line agent against the real registry instead of made-up
 * tools. The built-in tools are registered as the module loads, before the registry is read.
 */
import { permissionModeSchema } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { registerBuiltinTools } from "../built-in-tools/register-built-in-tools";
import { skillTools } from "../built-in-tools/skill-tools";
import { filterToolsForPolicy } from "../tools/tool-policy";
import { toolRegistry } from "../tools/tool-registry";
import { buildBridgeFaceEntries } from "./tool-face";

registerBuiltinTools();
const tools = toolRegistry.all();

it("offers every tool that the permission mode allows, but none for skills", () => {
  const others = tools.filter((tool) => !skillTools.includes(tool));
  // The expected list comes from the same policy filter, and `toEqual` compares order as well as
  // content.
  for (const mode of permissionModeSchema.options) {
    const allowed = filterToolsForPolicy({ tools: others, sessionMode: mode });
    expect(buildBridgeFaceEntries(tools, mode).map(({ name }) => name)).toEqual(allowed.map(({ id }) => id));
  }
});

it("lists the tools in the order of the run, in words of their own where those are needed", () => {
  // An id the registry does not know is dropped by `?? []`; the exact list of names below would
  // then fail.
  const run = ["read_file", "skill", "present_result", "outline_read"].flatMap((id) => toolRegistry.get(id) ?? []);
  const entries = buildBridgeFaceEntries(run, "suggest");
  expect(entries.map(({ name }) => name)).toEqual(["read_file", "present_result", "outline_read"]);
  expect(entries[0]).toMatchObject({
    description: expect.stringContaining("chapter_read"),
    inputSchema: { type: "object", properties: { filePath: { type: "string" } } },
  });
  // This tool has no override, so the registry's own description must come through.
  expect(entries[2]?.description).toBe(toolRegistry.get("outline_read")?.description);
  expect(JSON.stringify(entries)).not.toContain("$schema");
});
