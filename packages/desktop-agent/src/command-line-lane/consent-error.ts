export type BridgeRefusal = "missing-consent" | "conflict" | "declined";

/** The page knows it by how its message begins, and asks the author. */
export class AgyBridgeConsentRequiredError extends Error {
  override readonly name = "AgyBridgeConsentRequiredError";

  constructor(
    readonly bridgeState: BridgeRefusal,
    /** The author's own permission rules that stand in the way. */
    readonly conflicts: readonly string[] = [],
  ) {
    const rules = bridgeState === "conflict" ? `|rules=${conflicts.map(encodeURIComponent).join(";")}` : "";
    super(`agy_bridge_consent|state=${bridgeState}${rules}`);
  }
}
