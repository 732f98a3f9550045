/*
 * Renders the head of a card's form, where name, status and tier can be changed while id and type
 * are only shown. The name goes through a draft that is committed later; status and tier are
 * reported as soon as they are picked. All three leave through `onChange` with the name of their
 * field, and the shown values come back with the next `card`.
 */
import { type AssetCardTier, type AssetCardType, assetCardStatusSchema, resolveTier } from "@tessary/shared-contracts";
import { Badge } from "../../kit/badge";
import { useCommittedField } from "../../kit/committed-field";
import { InPlaceInput } from "../../kit/in-place";
import { Segmented } from "../../kit/segmented";
import { Select } from "../../kit/select";
import type { Lookup } from "../../locales/translate";
import { statusLabelFor, tierLabelFor, typeLabelFor } from "../card-labels";
import type { CardRecord } from "../card-paths";
import styles from "./card-form.module.css";

interface CardHeadProps {
  card: CardRecord;
  type: AssetCardType;
  /**
   * Undefined comes only from the tier, when "unset" is picked.
   */
  onChange: (field: "name" | "status" | "tier", value: string | undefined) => void;
  disabled: boolean;
  t: Lookup;
}

/**
 * The order of the segments, after the one for "unset".
 */
const TIERS: readonly AssetCardTier[] = ["core", "micro"];

/** What the card is called and how it counts. Its id and type never change. */
export function CardHead({ card, type, onChange, disabled, t }: CardHeadProps) {
  const stored = String(card.name);
  // `onValueChange` is taken out because the input below reports DOM events and not plain texts;
  // the rest is spread onto it.
  const { onValueChange, ...name } = useCommittedField({
    stored,
    // " 沈郎 " is reported as "沈郎". A blank name is not reported at all, so the card keeps the one
    // it has.
    commit(text) {
      const typed = text.trim();
      if (typed !== "") onChange("name", typed);
    },
  });
  const effectiveTier = resolveTier(card);
  // The stored tier is compared with the one that counts. If a card without a tier resolves to
  // "micro", "unset" is the chosen segment and "micro" carries the default badge.
  const isUnset = card.tier !== effectiveTier;
  // A new card is known by its placeholder name in the current language; there is no flag for it.
  const isUnnamed = stored === t("settingPage.action.untitled");
  return (
    <header className={styles.head}>
      <InPlaceInput
        {...name}
        // A new card begins with its name.
        autoFocus={isUnnamed}
        onFocus={(event) => {
          // This handler replaces the one spread in from `name`, so it has to call that one
          // itself, or the committed field would not learn of the focus.
          name.onFocus();
          if (isUnnamed) event.target.select();
        }}
        aria-label={t("settingPage.head.name")}
        disabled={disabled}
        onChange={(event) => onValueChange(event.target.value)}
      />
      <div>
        <span>id: {String(card.id)}</span>
        <Badge>{typeLabelFor(type, t)}</Badge>
        <Select
          aria-label={t("settingPage.head.status")}
          value={String(card.status)}
          options={assetCardStatusSchema.options.map((status) => ({ value: status, label: statusLabelFor(status, t) }))}
          onValueChange={(status) => onChange("status", status)}
          disabled={disabled}
        />
        <Segmented
          small
          aria-label={t("settingPage.head.tier")}
          value={isUnset ? "unset" : effectiveTier}
          options={[
            { value: "unset", label: t("settingPage.tier.unset") },
            ...TIERS.map((tier) => ({
              value: tier,
              label:
                isUnset && tier === effectiveTier ? (
                  <span className={styles.byDefault}>
                    {tierLabelFor(tier, t)}
                    <Badge>{t("settingPage.tier.defaultBadge")}</Badge>
                  </span>
                ) : (
                  tierLabelFor(tier, t)
                ),
            })),
          ]}
          onValueChange={(tier) => onChange("tier", tier === "unset" ? undefined : tier)}
          disabled={disabled}
        />
      </div>
    </header>
  );
}
