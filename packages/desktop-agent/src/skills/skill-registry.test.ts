/*
 * Checks in one short story how a default set and a project's set combine: the same registry
 * passes through two states, so the later expectations rest on the earlier `replaceAll`.
 */
import { expect, it } from "vitest";
import type { SkillDefinition } from "../contracts/skill";
import { SkillRegistry } from "./skill-registry";

const skill = (name: string, prompt = "") => ({ name, prompt }) as SkillDefinition;

it("shows each project its own skills over the default ones, and hides those it no longer has", () => {
  const registry = new SkillRegistry();
  registry.registerMany([skill("a", "default"), skill("b", "default")]);
  registry.replaceAll([skill("b", "own"), skill("c", "former"), skill("c", "own")], "novel");
  const listed = (scope?: string) => registry.list(scope).map(({ name, prompt }) => `${name} ${prompt}`);

  expect(listed("novel")).toEqual(["a default", "b default", "c own"]);
  expect(registry.get("b", "novel")?.prompt).toBe("default");

  // "b" and "c" both came in through the first `replaceAll`, so the empty one withdraws both:
  // "novel" loses even the default "b", while "another", which never managed that name, still
  // finds it.
  registry.replaceAll([], "novel");
  expect(listed("novel")).toEqual(["a default"]);
  expect(registry.has("b", "novel")).toBe(false);
  expect(registry.has("b", "another")).toBe(true);
  expect(listed()).toEqual(["a default", "b default"]);
});
