import { setTimeout as delay } from "node:timers/promises";
import type { CredentialCipher } from "../platform";
import { fetchMasterKey } from "./fetch-master-key";
import { openSealedText, sealText } from "./sealed-text";

/** Nobody waits longer for the key, while the author may still be typing the password that unlocks it. */
const PATIENCE_MS = 3000;

/** Protects credentials with a key that lives in the system's credential store, under the name `service`. */
export function createCredentialCipher(service: string): CredentialCipher {
  let key: Buffer | undefined;
  let prepared: Promise<void> | undefined;

  const masterKey = () => {
    if (!key) throw new Error("The system's credential store cannot be used.");
    return key;
  };

  return {
    prepare() {
      const fetched = () =>
        fetchMasterKey(service).then((masterKey) => {
          key = masterKey;
        });
      prepared ??= Promise.race([fetched(), delay(PATIENCE_MS, undefined, { ref: false })]);
      return prepared;
    },
    available: () => key !== undefined,
    protect: (text) => sealText(masterKey(), text),
    reveal: (bytes) => openSealedText(masterKey(), bytes),
  };
}
