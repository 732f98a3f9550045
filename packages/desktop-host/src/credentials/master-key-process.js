// Fetches the master key from the system's credential store and prints it; makes the key on the very first run.
// A store that accepts a call and never answers blocks the whole thread for good, so this runs in a process of its
// own that can be ended. It is plain JavaScript because Node starts it as it is, from the sources as from the build.
import { randomBytes } from "node:crypto";
import { AsyncEntry } from "@napi-rs/keyring";

const [service, account] = process.argv.slice(2);

// Without the pin, Linux quietly falls back to the kernel's keyring, which forgets the key at the next reboot.
const entry = new AsyncEntry(service, account, { linux: { store: "secret-service" } });

async function fetchKey() {
  if ((await entry.getPassword()) === null) await entry.setPassword(randomBytes(32).toString("base64"));
  // What the store holds now is the key, whoever wrote it. A store that only pretends to write gives nothing here.
  process.stdout.write((await entry.getPassword()) ?? "");
}

void fetchKey();
