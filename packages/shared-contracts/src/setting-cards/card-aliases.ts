import { recordOf, textsIn } from "../text/record";
import type { AssetCard } from "./card-records";

/** The other names that the prose gives to a card. Not every type of card has any. */
export function cardAliases(card: AssetCard): string[] {
  const basics = "basics" in card ? recordOf(card.basics) : undefined;
  return textsIn(basics?.aliases).map((alias) => alias.trim());
}
