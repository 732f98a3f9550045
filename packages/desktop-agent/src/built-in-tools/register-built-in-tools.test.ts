import { expect, it } from "vitest";
import { DIFF_TOOLS, WORLD_LEDGER_TOOLS, WRITE_TOOLS } from "../tools/tool-policy";
import { toolRegistry } from "../tools/tool-registry";
import { CATALOGUE_ORDER } from "./catalogue-order";
import { registerBuiltinTools } from "./register-built-in-tools";

it("shows models every tool at its place of the catalogue, which knows each one that the policy bounds", () => {
  registerBuiltinTools();
  const ids = toolRegistry.ids();
  expect(ids).toEqual(CATALOGUE_ORDER.filter((id) => ids.includes(id)));
  const bounded = [...WRITE_TOOLS, ...DIFF_TOOLS, ...WORLD_LEDGER_TOOLS];
  expect(bounded.filter((id) => !CATALOGUE_ORDER.includes(id))).toEqual([]);
});
