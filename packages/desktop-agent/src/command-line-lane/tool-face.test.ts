import { expect, it } from "vitest";
import { registerBuiltinTools } from "../built-in-tools/register-built-in-tools";
import { toolRegistry } from "../tools/tool-registry";
import { BRIDGE_TOOL_FACE, bridgeFaceToolIds, buildBridgeFaceEntries } from "./tool-face";

registerBuiltinTools();
const tools = toolRegistry.all();

it("offers every tool of the face that the permission mode allows", () => {
  expect(bridgeFaceToolIds(tools, "auto")).toEqual(BRIDGE_TOOL_FACE);
  expect(bridgeFaceToolIds(tools)).toHaveLength(80);
  expect(bridgeFaceToolIds(tools, "readonly")).toHaveLength(59);
});

it("lists the tools in the order of the run, in words of their own where those are needed", () => {
  const run = ["read_file", "skill", "present_result", "outline_read"].flatMap((id) => toolRegistry.get(id) ?? []);
  const entries = buildBridgeFaceEntries(run, "suggest");
  expect(entries.map(({ name }) => name)).toEqual(["read_file", "present_result", "outline_read"]);
  expect(entries[0]).toMatchObject({
    description: expect.stringContaining("chapter_read"),
    inputSchema: { type: "object", properties: { filePath: { type: "string" } } },
  });
  expect(entries[2]?.description).toBe(toolRegistry.get("outline_read")?.description);
  expect(JSON.stringify(entries)).not.toContain("$schema");
});
