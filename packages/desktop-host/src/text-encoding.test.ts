/*
 * Checks which locale settings are left alone and which are replaced by `C.UTF-8`.
 */
import { expect, test } from "vitest";
import { textEncoding } from "./text-encoding";

test.skipIf(process.platform !== "linux")("other programs read Chinese names whatever the author's locale", () => {
  expect(textEncoding({ ...process.env, LC_ALL: "C.UTF-8" })).toEqual({});
  const ours = { LC_ALL: "C.UTF-8", LANGUAGE: "xx_YY" };
  expect(textEncoding({ ...process.env, LC_ALL: "", LANG: "xx_YY.UTF-8" })).toEqual(ours); // named, but not installed
  // Without any locale variable the name check already fails, before `locale` is run.
  expect(textEncoding({})).toMatchObject({ LC_ALL: "C.UTF-8" });
});
