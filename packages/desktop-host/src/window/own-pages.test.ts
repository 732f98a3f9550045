/*
 * Checks the rule for which addresses the window may show, for bundled pages and for a development
 * server, and that a server address breaking that rule already fails in `ownPages`.
 */
import { expect, test } from "vitest";
import { isOwnPage, ownPages } from "./own-pages";

const bundled = ownPages({ kind: "bundle", dir: "/pages", policy: "" });
const served = ownPages({ kind: "dev-server", address: "http://localhost:5173/" });

test.each([
  [bundled, "https://app.brimel.invalid/index.html?tab=2#chapter", true],
  [bundled, "https://app.brimel.invalid/notes.html", false],
  [bundled, "https://app.brimel.invalid.example/index.html", false],
  [bundled, "file:///home/lin/index.html", false],
  [bundled, "http://localhost:5173/", false],
  [served, "http://127.0.0.1:8000/other", true],
  [served, "http://localhost.evil.example/", false],
  [served, "http://localhost@evil.example/", false],
  [served, "https://app.brimel.invalid/index.html", false],
  [served, "not an address", false],
])("%o may show %s: %s", (own, address, allowed) => {
  expect(isOwnPage(address, own)).toBe(allowed);
});

test("a development server on another machine is refused", () => {
  // `toThrow` looks for a part of the message, so the address at its end may vary.
  expect(() => ownPages({ kind: "dev-server", address: "http://example.org/" })).toThrow("Not a development server");
});
