import { isRecord } from "@tessary/shared-contracts";

/** Lays the author's extra fields over a request body. Records merge; anything else, a list too, is replaced. */
export function mergeExtraBody(body: Record<string, unknown>, extra: Record<string, unknown>): void {
  for (const [field, value] of Object.entries(extra)) {
    // A field named "__proto__" would otherwise lead to what all objects share.
    const present = Object.hasOwn(body, field) ? body[field] : undefined;
    if (isRecord(present) && isRecord(value)) mergeExtraBody(present, value);
    else body[field] = value;
  }
}
