/*
 * Checks that `programCall` leaves ordinary programs alone and quotes a Windows batch call so that
 * its arguments survive two readings by the interpreter.
 */
import { expect, it } from "vitest";
import { programCall } from "./program-call";

it("starts a program by itself, and a batch file of Windows through the interpreter, which finds no command in it", () => {
  const args = ["--model", 'a" & calc %PATH%', "C:\\工作 区\\"];
  for (const [file, platform] of [["agy.cmd", "linux"] as const, ["C:\\agy.exe", "win32"] as const]) {
    expect(programCall(file, args, platform)).toEqual({ file, args });
  }

  const call = programCall("C:\\Program Files\\agy.CMD", args, "win32");
  expect(call).toMatchObject({ args: ["/d", "/s", "/c", expect.any(String)], windowsVerbatimArguments: true });
  // One reading takes one layer of carets off: `^^^&` becomes `^&`, and the next reading leaves
  // `&`. The file name carries a single layer, so its second reading changes nothing.
  const readOnce = (line: string) => line.replace(/\^(.)/g, "$1");
  const line = call.args[3]?.slice(1, -1) ?? "";
  // No sign stands bare in either reading, except for the blanks between the arguments.
  for (const reading of [line, readOnce(line)]) {
    expect(reading.replace(/\^./g, "")).not.toMatch(/[&%"]/);
  }
  expect(readOnce(readOnce(line))).toBe('C:\\Program Files\\agy.CMD "--model" "a\\" & calc %PATH%" "C:\\工作 区\\\\"');
  expect(() => programCall("agy.cmd", ["a\ncalc"], "win32")).toThrow("line break");
});
