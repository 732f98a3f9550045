import type { CredentialCipher } from "@tessary/desktop-host";
import type { Logger } from "../../ground/logging/process-logger";

/** Protected texts are longer than this. Keys of earlier versions may stand in the clear, and most are shorter. */
const LONGEST_UNPROTECTED = 60;

export type KeyProtection = ReturnType<typeof createKeyProtection>;

/** Keeps credentials out of the configuration files: on disk they are encrypted, or not there at all. */
export function createKeyProtection(credentials: CredentialCipher, log: Logger) {
  /** By key id: credentials that could not be encrypted. They serve until the process ends. */
  const heldApiKeys = new Map<string, string>();
  /** Stored texts that nothing could open, so that no call takes one for the key itself. */
  const unopened = new Set<string>();
  let keyProtectionWarningLogged = false;

  const isApiKeyEncryptionAvailable = (): boolean => {
    try {
      return credentials.available();
    } catch {
      return false;
    }
  };

  /** Never answers the text itself: what cannot be encrypted becomes the empty text. */
  const encrypt = (text: string): string => {
    if (!text) return "";
    try {
      if (isApiKeyEncryptionAvailable()) return Buffer.from(credentials.protect(text)).toString("base64");
    } catch {
      // The system's message might quote what it was given, so only the outcome is told.
    }
    if (!keyProtectionWarningLogged) {
      keyProtectionWarningLogged = true;
      log.warn("credential encryption is unavailable — API keys are held for this run only and not written to disk");
    }
    return "";
  };

  /** Nothing for a text that looks protected and cannot be opened now. */
  const reveal = (stored: string): string | undefined => {
    if (stored.length <= LONGEST_UNPROTECTED || !/^[A-Za-z0-9+/]+=*$/.test(stored)) return stored;
    try {
      return isApiKeyEncryptionAvailable() ? credentials.reveal(Buffer.from(stored, "base64")) : undefined;
    } catch {
      return undefined;
    }
  };

  /** What does not open now is answered as it is stored. It must not be sent anywhere: see `credentialProblem`. */
  const decrypt = (stored: string): string => {
    const text = reveal(stored);
    if (text === undefined) unopened.add(stored);
    return text ?? stored;
  };

  return {
    isApiKeyEncryptionAvailable,
    encrypt,
    decrypt,

    /** Why a credential, as it was read, cannot be used, and what the author can do; nothing when it can. */
    credentialProblem(apiKey = ""): string | undefined {
      if (!unopened.has(apiKey)) return undefined;
      return isApiKeyEncryptionAvailable()
        ? "保存的 API Key 用当前的系统钥匙串解不开，可能是在别的电脑或账户上保存的。请在设置「模型配置」里重新填写。"
        : "保存的 API Key 读不出来，因为系统钥匙串没有解锁或不可用。" +
            "请解锁后重试，仍然不行就重启应用；也可以在设置「模型配置」里重新填写。";
    },

    /** The credential of a key, from its file or from this run. */
    apiKeyOf: (keyId: string, stored: string): string => decrypt(stored) || (heldApiKeys.get(keyId) ?? ""),

    /** What a key's file holds from now on: the text just entered or, without one, the credential it had. */
    storedFormOf(keyId: string, entered: string, stored: string): string {
      const text = entered || reveal(stored) || (heldApiKeys.get(keyId) ?? "");
      const form = encrypt(text);
      // Leaving it out, or wrapping it again, would lose a credential only because the system's store is locked now.
      if (!entered && !form) return stored;
      if (text && !form) heldApiKeys.set(keyId, text);
      else heldApiKeys.delete(keyId);
      return form;
    },

    /** Forgets what is held for keys that are gone or need no credential. */
    holdOnlyFor(keyIds: ReadonlySet<string>): void {
      for (const keyId of heldApiKeys.keys()) if (!keyIds.has(keyId)) heldApiKeys.delete(keyId);
    },
  };
}
