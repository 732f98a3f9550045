import { chmod, mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import {
  missingPrograms,
  startForTest,
  usePrivateBus,
  usePrivateHome,
} from "../../../../tests/support/private-desktop";
import { createSystemOpener } from "./system-opener";

const missing = missingPrograms("xdg-open", "xdg-mime", "dbus-run-session", "dbus-monitor");

/** A desktop on which one program opens everything, and notes what it was given. */
async function useDesktopThatTakesNotes() {
  const home = await usePrivateHome();
  vi.stubEnv("DISPLAY", ":nobody-looks");
  vi.stubEnv("XDG_CURRENT_DESKTOP", "");
  const program = join(home, "take-note");
  const note = join(home, "note");
  // `printf %s` adds no newline and `>` overwrites, so the note is exactly the latest argument.
  await writeFile(program, `#!/bin/sh\nprintf %s "$1" > "${note}"\n`);
  await chmod(program, 0o755);
  const kinds = ["text/markdown", "text/plain", "inode/directory", "x-scheme-handler/https"];
  await mkdir(join(home, "applications"));
  await writeFile(
    join(home, "applications", "take-note.desktop"),
    `[Desktop Entry]\nType=Application\nName=Note\nExec=${program} %u\nMimeType=${kinds.join(";")};\n`,
  );
  await writeFile(
    join(home, "mimeapps.list"),
    `[Default Applications]\n${kinds.map((kind) => `${kind}=take-note.desktop`).join("\n")}\n`,
  );
  // The space, ampersand and comma would each break a path that is split or quoted wrongly on its
  // way.
  const folder = join(home, "长夜 & 灯, 卷一");
  await mkdir(folder);
  await writeFile(join(folder, "第 1 章.md"), "雨停了。");
  return { folder, file: join(folder, "第 1 章.md"), noted: () => readFile(note, "utf8") };
}

test.skipIf(missing)(`paths and links reach the system's own programs unchanged${missing}`, async () => {
  const { folder, file, noted } = await useDesktopThatTakesNotes();
  const system = createSystemOpener();

  expect(await system.openPath(file)).toBe("");
  expect(await noted()).toBe(file);
  expect(await system.openPath(folder)).toBe("");
  expect(await noted()).toBe(folder);
  // A missing path is refused by the access check, whose message names it, before any program
  // starts.
  expect(await system.openPath(join(folder, "没有.md"))).toContain("没有.md");

  // A shell would cut this at `&` and run `$(id)`; it arrives whole because the program is spawned
  // without one.
  const link = "https://example.com/a?b=1&c=$(id)#d";
  system.openLink(link);
  // `openLink` returns nothing to await, and until the program has run the note still holds the
  // folder.
  await vi.waitFor(async () => expect(await noted()).toBe(link), 5000);
  expect(() => system.openLink("file:///etc/passwd")).toThrow("secure web links");
});

test.skipIf(missing)(`the file manager is asked to point at the file, else its folder opens${missing}`, async () => {
  const { folder, file, noted } = await useDesktopThatTakesNotes();
  await usePrivateBus();
  const monitor = startForTest("dbus-monitor", ["--session", "interface=org.freedesktop.FileManager1"]);
  let calls = "";
  monitor.stdout.on("data", (chunk) => {
    calls += chunk;
  });
  // The monitor must be on the bus before the request is sent, or it would miss it.
  await vi.waitFor(() => expect(calls).toContain("NameAcquired"), 5000);

  createSystemOpener().revealPath(file);
  await vi.waitFor(async () => expect(await noted()).toBe(folder), 5000);
  // The comma in the folder name travels as `%2C`; sent bare, it would end this string early.
  const [, address = ""] = /string "(file:[^"]*)"/.exec(calls) ?? [];
  expect(decodeURIComponent(new URL(address).pathname)).toBe(file);
});
