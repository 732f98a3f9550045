/*
 * Feeds made-up registry exports to the parser, so it needs neither Windows nor a registry.
 */
import { expect, test } from "vitest";
import { documentsInExport } from "./documents-folder";

test("finds the documents where Windows has noted them", () => {
  const bytes = [...Buffer.from("%USERPROFILE%\\OneDrive\\文档\0", "utf16le")].map((byte) =>
    byte.toString(16).padStart(2, "0"),
  );
  // Twenty bytes are ten UTF-16 characters, so the line breaks after `%USERPROFI`, inside the
  // variable's name.
  const wrapped = `${bytes.slice(0, 20).join(",")},\\\r\n  ${bytes.slice(20).join(",")}`;
  const noted = (value: string) =>
    documentsInExport(
      `[HKEY_CURRENT_USER\\…]\r\n"My Music"="D:\\\\Music"\r\n"Personal"=${value}\r\n"Fonts"="F:\\\\"\r\n`,
      {
        USERPROFILE: "C:\\Users\\林晚",
      },
    );
  expect(noted(`hex(2):${wrapped}`)).toBe("C:\\Users\\林晚\\OneDrive\\文档");
  expect(noted('"D:\\\\我的文档"')).toBe("D:\\我的文档");
  // Neither a quoted text nor `hex(2)`, so the pattern finds nothing.
  expect(noted("dword:00000000")).toBeUndefined();
});
