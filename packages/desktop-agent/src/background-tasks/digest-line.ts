import { characterBoundary } from "@tessary/shared-contracts";

const DIGEST_CHARS = 120;

/** What a task is remembered by: the beginning of its prompt. */
export function bgTaskDigest(prompt: string): string {
  return prompt.slice(0, characterBoundary(prompt, DIGEST_CHARS));
}

/** The digest, fit for a list. */
export function renderBgDigestLine(digest: string): string {
  return digest.replace(/\s+/g, " ").trim();
}
