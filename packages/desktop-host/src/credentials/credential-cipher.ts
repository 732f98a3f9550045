import type { CredentialCipher } from "../platform";
import { fetchMasterKey } from "./fetch-master-key";
import { openSealedText, sealText } from "./sealed-text";

/** Protects credentials with a key that lives in the system's credential store, under the name `service`. */
export function createCredentialCipher(service: string): CredentialCipher {
  let key: Buffer | undefined;
  let fetching: Promise<void> | undefined;

  const masterKey = () => {
    if (!key) throw new Error("The system's credential store cannot be used.");
    return key;
  };

  return {
    prepare() {
      fetching ??= fetchMasterKey(service).then((fetched) => {
        key = fetched;
      });
      return fetching;
    },
    available: () => key !== undefined,
    protect: (text) => sealText(masterKey(), text),
    reveal: (bytes) => openSealedText(masterKey(), bytes),
  };
}
