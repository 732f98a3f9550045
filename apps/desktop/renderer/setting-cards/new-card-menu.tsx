/*
 * Offers one menu item for each known card type. Choosing one builds a draft with a fresh id,
 * appends it to the stored cards and selects it by that id; the variant changes only the text of
 * the button.
 */
import { assetCardTypeSchema } from "@tessary/shared-contracts";
import { Button } from "../kit/button";
import { Menu, MenuItem } from "../kit/menu";
import type { Lookup } from "../locales/translate";
import { useAppStore } from "../store/use-app-store";
import { typeLabelFor } from "./card-labels";
import { appendCard, createCardSkeleton } from "./card-list-edits";

interface NewCardMenuProps {
  variant?: "toolbar" | "cta";
  disabled: boolean;
  t: Lookup;
}

/** Adds a card of the chosen type and opens its form. */
export function NewCardMenu({ variant = "toolbar", disabled, t }: NewCardMenuProps) {
  const { updateField, selectSettingCard } = useAppStore.getState();
  return (
    <Menu
      aria-label={t("settingPage.toolbar.newCard")}
      trigger={
        <Button icon="add" disabled={disabled}>
          {t(variant === "cta" ? "settingPage.empty.ctaManual" : "settingPage.toolbar.newCard")}
        </Button>
      }
    >
      {assetCardTypeSchema.options.map((type) => (
        <MenuItem
          key={type}
          onSelect={() => {
            // Read when the item is chosen, not when the menu is drawn: appending to an older list
            // would drop cards stored since then.
            const stored = useAppStore.getState().creativeFields.asset_cards;
            const card = createCardSkeleton(type, t("settingPage.action.untitled"), stored);
            updateField("asset_cards", appendCard(stored, card));
            // The card is stored first, because `shownCard` falls back to the first row for an id
            // that it cannot find.
            selectSettingCard(card.id);
          }}
        >
          {t("settingPage.action.create", { type: typeLabelFor(type, t) })}
        </MenuItem>
      ))}
    </Menu>
  );
}
