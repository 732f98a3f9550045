/*
 * Checks that a partial record adds nothing to a change, while the fields that are given keep
 * their rules.
 */
import { expect, test } from "vitest";
import { z } from "zod";
import { partialRecord } from "./partial-record";

test("a partial record names only what it was given", () => {
  const scene = z.object({
    id: z.string(),
    role: z.enum(["normal", "anchor"]).default("normal"),
    tags: z.array(z.string()).default([]),
    title: z.string().optional(),
  });
  const change = partialRecord(scene);
  expect(change.parse({ id: "s1" })).toEqual({ id: "s1" });
  // toEqual ignores keys whose value is undefined, so the keys are compared by themselves.
  expect(Object.keys(change.parse({ title: "夜" }))).toEqual(["title"]);
  expect(change.safeParse({ role: "other" }).success).toBe(false);
  expect(change.safeParse({ tags: null }).success).toBe(false);
  const typed: z.infer<typeof change> = { role: "anchor" };
  expect(typed.role).toBe("anchor");
});
