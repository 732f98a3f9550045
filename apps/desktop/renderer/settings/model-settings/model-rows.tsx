/*
 * Lists the models of one provider, with a tick, a chip for the capability, and buttons for the
 * defaults and for removal. The models belong to the parent; kept here are which rows are open,
 * the order of the rows and whether a long list is shown whole. The order is a list of places in
 * the draft, so a row reports edits and removal with its draft index, wherever it stands on the
 * page.
 */
import { memo, useCallback, useState } from "react";
import { Button } from "../../kit/button";
import { Checkbox } from "../../kit/checkbox";
import { IconButton } from "../../kit/icon-button";
import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";
import { StateChip } from "../controls/state-chip";
import type { ModelEntryDraft } from "./key-draft";
import { ModelDefaultsPanel } from "./model-defaults-panel";
import { displayOrder, modelRowKeys } from "./model-order";
import styles from "./model-rows.module.css";

/** Relays offer hundreds of models. */
const MODEL_ENTRY_COLLAPSE_THRESHOLD = 10;

interface ModelRowsProps {
  profileId: string | undefined;
  models: readonly ModelEntryDraft[];
  isCli: boolean;
  /** Both must stay the same from one drawing to the next. */
  onUpdate: (index: number, fields: Partial<ModelEntryDraft>) => void;
  onRemove: (index: number) => void;
  t: Lookup;
}

export function ModelRows({ profileId, models, isCli, onUpdate, onRemove, t }: ModelRowsProps) {
  // Holds row keys, not indexes, so that a row with an id of its own stays open when one above it
  // is removed.
  const [openRows, setOpenRows] = useState<ReadonlySet<string>>(new Set());
  // Makes a new set each time, since React compares state by identity. The updater form reads the
  // current set, so the callback needs no dependencies and stays the same for the memoized rows.
  const toggle = useCallback(
    (key: string) =>
      setOpenRows((open) =>
        open.has(key) ? new Set([...open].filter((other) => other !== key)) : new Set([...open, key]),
      ),
    [],
  );

  // A row must not jump away under the pointer that ticks it: the order is made anew for another list only.
  const sequence = JSON.stringify([profileId, ...models.map(({ id }) => id)]);
  // The empty sequence never equals a JSON array, so the first drawing makes an order. Ticks are
  // not part of the sequence, but the provider and the ids are: another provider, or a model added
  // or removed, brings a new order and a collapsed list.
  const [list, setList] = useState({ sequence: "", order: [] as number[], isWhole: false });
  const shown = list.sequence === sequence ? list : { sequence, order: displayOrder(models), isWhole: false };
  // Setting state while drawing makes React draw again at once. The second pass finds the same
  // sequence and takes the stored list, which ends it; without the comparison it would go on
  // forever.
  if (shown !== list) setList(shown);

  // Must stay below the hooks, which have to run in the same order for an empty list too.
  if (models.length === 0) return <p className={styles.none}>{t("settings.noModelsHint")}</p>;
  const keys = modelRowKeys(models);
  const isLong = models.length > MODEL_ENTRY_COLLAPSE_THRESHOLD;
  // The cut is made in display order, so models that were on are the last to be hidden. With
  // eleven models of which only the one at 10 is on, the order is 10, 0 to 9, and the cut leaves
  // 10 and 0 to 8.
  const rows = isLong && !shown.isWhole ? shown.order.slice(0, MODEL_ENTRY_COLLAPSE_THRESHOLD) : shown.order;
  return (
    <div className={styles.models}>
      {rows.map((index) => {
        // Both arrays are in draft order, so the same index fits both.
        const [model, key] = [models[index], keys[index]];
        if (!model || key === undefined) return null;
        return (
          <ModelRow
            key={key}
            rowKey={key}
            model={model}
            index={index}
            isCli={isCli}
            onUpdate={onUpdate}
            onRemove={onRemove}
            t={t}
            isOpen={openRows.has(key)}
            onToggle={toggle}
          />
        );
      })}
      {isLong && (
        <Button quiet small onClick={() => setList({ ...shown, isWhole: !shown.isWhole })}>
          {t(shown.isWhole ? "settings.modelListCollapse" : "settings.modelListExpand")}
        </Button>
      )}
    </div>
  );
}

interface ModelRowProps extends Pick<ModelRowsProps, "isCli" | "onUpdate" | "onRemove" | "t"> {
  rowKey: string;
  model: ModelEntryDraft;
  index: number;
  isOpen: boolean;
  onToggle: (key: string) => void;
}

/**
 * Memoized so that an edit in one row leaves the others undrawn while their props are the same.
 * This is why onToggle takes the row key instead of being a new function for each row. After a
 * removal, later models get a new index and are drawn again.
 */
const ModelRow = memo(function ModelRow(props: ModelRowProps) {
  const { rowKey, model, index, isCli, isOpen, onToggle, onUpdate, onRemove, t } = props;
  return (
    <div className={styles.model}>
      <div className={styles.line}>
        <Checkbox
          aria-label={model.alias || model.id}
          checked={model.enabled}
          onCheckedChange={(enabled) => onUpdate(index, { enabled })}
        />
        <div className={styles.names}>
          {model.alias}
          {model.id !== model.alias && <small>{model.id}</small>}
        </div>
        <StateChip tone="neutral">{nameOf(model.capability, t)}</StateChip>
        <IconButton
          icon="tune"
          label={t("settings.modelDefaultsToggle")}
          aria-expanded={isOpen}
          onClick={() => onToggle(rowKey)}
        />
        <IconButton icon="close" label={t("settings.removeModel")} onClick={() => onRemove(index)} />
      </div>
      {isOpen && (
        <ModelDefaultsPanel model={model} isCli={isCli} onChange={(fields) => onUpdate(index, fields)} t={t} />
      )}
    </div>
  );
});
