/*
 * Checks the storage wrapper with sound values, with broken JSON and with a write that throws.
 */
import { expect, it, vi } from "vitest";
import { installLocalStorage } from "../../../../tests/support/local-storage";
import { storage } from "./storage";

it("reads back what was written, takes junk for absent, and never fails", () => {
  installLocalStorage();
  // The empty text, 0 and false must come back as themselves, because only a missing key counts as
  // absent.
  for (const value of ["", "一", '{"a":1}', 0, false, [1, "2"], { a: null }]) {
    storage.set("key", value);
    expect(storage.get("key")).toEqual(value);
  }
  // The loop left an object under the key, which is no string, so the fallback is returned.
  expect(storage.getString("key", "没有")).toBe("没有");
  storage.remove("key");
  expect(storage.get("key")).toBeUndefined();
  localStorage.setItem("key", "{half");
  expect(storage.get("key")).toBeUndefined();

  const warn = vi.spyOn(console, "warn").mockReturnValue(undefined);
  localStorage.setItem = () => {
    throw new Error("QuotaExceededError");
  };
  storage.set("key", 1);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
