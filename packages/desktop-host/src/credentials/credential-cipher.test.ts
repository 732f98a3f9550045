/*
 * Exercises the credential cipher against a real keyring daemon on a private bus, then against a
 * bus address where nobody listens, and last against a bus that accepts a connection and never
 * replies. The environment is set up before prepare, because the helper process that asks the
 * store inherits it when it starts.
 */
import { once } from "node:events";
import { createServer, type Socket } from "node:net";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import {
  firstOutput,
  missingPrograms,
  startForTest,
  usePrivateBus,
  usePrivateHome,
} from "../../../../tests/support/private-desktop";
import { createCredentialCipher } from "./credential-cipher";

const missing = missingPrograms("dbus-run-session", "gnome-keyring-daemon");

test.skipIf(missing)(`what one run protects, the next run reveals${missing}`, async () => {
  await usePrivateHome();
  await usePrivateBus();
  const keyring = startForTest("gnome-keyring-daemon", ["--foreground", "--unlock"]);
  keyring.stdin.end("login password");
  await firstOutput(keyring);

  const first = createCredentialCipher("Tessary Test");
  await first.prepare();
  await expect.poll(first.available).toBe(true);
  const bytes = first.protect("钥匙 sk-1");

  const second = createCredentialCipher("Tessary Test");
  await second.prepare();
  await expect.poll(second.available).toBe(true);
  expect(second.reveal(bytes)).toBe("钥匙 sk-1");
  // Stored keys are told from keys in clear by this length.
  expect(Buffer.from(first.protect("")).toString("base64").length).toBeGreaterThan(60);

  // One position for each part of the sealed layout: 0 lies in the mark, 5 in the salt, 21 in the
  // IV, 33 in the tag and the last in the encrypted text. A single flipped bit has to be enough
  // for a refusal.
  for (const position of [0, 5, 21, 33, bytes.length - 1]) {
    const changed = Uint8Array.from(bytes, (byte, index) => (index === position ? byte ^ 1 : byte));
    expect(() => second.reveal(changed)).toThrow();
  }
  // Thirty bytes end inside the IV, short of the 48 that mark, salt, IV and tag take together, so
  // the length check refuses them before anything is decrypted.
  expect(() => second.reveal(bytes.slice(0, 30))).toThrow("not a protected credential");
});

/** The other systems have one store only, and that is the author's own. */
const onLinux = test.runIf(process.platform === "linux");

onLinux("without a store nothing is protected, and nothing is given out in the clear", async () => {
  const home = await usePrivateHome();
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${join(home, "nobody")}`);
  const cipher = createCredentialCipher("Tessary Test");
  await cipher.prepare();
  expect(cipher.available()).toBe(false);
  expect(() => cipher.protect("sk-1")).toThrow("cannot be used");
});

onLinux("a store that never answers is not waited for", async () => {
  const home = await usePrivateHome();
  const callers: Socket[] = [];
  const deafBus = createServer((caller) => callers.push(caller.resume())).listen(join(home, "bus"));
  await once(deafBus, "listening");
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${join(home, "bus")}`);

  const cipher = createCredentialCipher("Tessary Test");
  // Has to listen before prepare runs, since once misses a connection that was made earlier.
  const asked = once(deafBus, "connection");
  await cipher.prepare();
  await asked;
  expect(cipher.available()).toBe(false);
  // The time limit ends the waiting, not the asking: the helper process still holds its
  // connection.
  expect(callers.map(({ closed }) => closed)).not.toContain(true);
  deafBus.close();
  for (const caller of callers) caller.destroy();
});
