import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";

/**
 * A sealed text is MARK, salt, IV, tag and the encrypted text. The salt is authenticated and otherwise unused: it
 * keeps the shortest sealed text above 60 Base64 letters, the length from which a stored key counts as protected.
 */
const MARK = Buffer.from("BRK1");
const SALT_BYTES = 16;
const IV_BYTES = 12;
const TAG_BYTES = 16;
const IV_START = MARK.length + SALT_BYTES;
const TAG_START = IV_START + IV_BYTES;
const TEXT_START = TAG_START + TAG_BYTES;

export function sealText(key: Uint8Array, text: string): Buffer {
  const head = Buffer.concat([MARK, randomBytes(SALT_BYTES)]);
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv("aes-256-gcm", key, iv).setAAD(head);
  const encrypted = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([head, iv, cipher.getAuthTag(), encrypted]);
}

/** Throws when the bytes are no sealed text, were changed, or were sealed with another key. */
export function openSealedText(key: Uint8Array, bytes: Uint8Array): string {
  const sealed = Buffer.from(bytes);
  if (sealed.length < TEXT_START || !sealed.subarray(0, MARK.length).equals(MARK)) {
    throw new Error("These bytes are not a protected credential.");
  }
  const decipher = createDecipheriv("aes-256-gcm", key, sealed.subarray(IV_START, TAG_START), {
    authTagLength: TAG_BYTES,
  })
    .setAAD(sealed.subarray(0, IV_START))
    .setAuthTag(sealed.subarray(TAG_START, TEXT_START));
  return decipher.update(sealed.subarray(TEXT_START), undefined, "utf8") + decipher.final("utf8");
}
