/*
 * Edits the list of custom headers as rows of name and value, with buttons to add and remove them.
 * It keeps no state: every edit builds a new array from `rows` and hands it to `onChange`, and the
 * parent has to pass the result back in.
 */
import { Button } from "../../kit/button";
import { IconButton } from "../../kit/icon-button";
import { TextInput } from "../../kit/text-input";
import type { Lookup } from "../../locales/translate";
import { SettingsHeader } from "../controls/settings-header";
import type { HeaderRow } from "./key-draft";
import styles from "./profile-editor.module.css";

interface HeaderRowsProps {
  rows: readonly HeaderRow[];
  onChange: (rows: HeaderRow[]) => void;
  t: Lookup;
}

/** Headers that go out with every request to a provider. */
export function HeaderRows({ rows, onChange, t }: HeaderRowsProps) {
  // Finds the row by its number and not by its position or name, since names may be empty or equal
  // while they are typed.
  const change = (row: number, fields: Partial<HeaderRow>) =>
    onChange(rows.map((header) => (header.row === row ? { ...header, ...fields } : header)));
  // One above the highest number in use, so rows 0 and 2 give 3, and an empty list gives 0 through
  // the -1. The number is the React key, so two rows must not share one.
  const free = Math.max(-1, ...rows.map(({ row }) => row)) + 1;
  return (
    <>
      <SettingsHeader minor title={t("settings.customHeadersSection")} />
      {rows.length === 0 && <p className={styles.hint}>{t("settings.customHeadersEmpty")}</p>}
      {rows.map(({ row, name, value }) => (
        <div key={row} className={styles.header}>
          <TextInput
            aria-label={t("settings.customHeaderName")}
            placeholder="X-Route-Tag"
            spellCheck={false}
            value={name}
            onValueChange={(typed) => change(row, { name: typed })}
          />
          <TextInput
            aria-label={t("settings.customHeaderValue")}
            placeholder="tessary"
            spellCheck={false}
            value={value}
            onValueChange={(typed) => change(row, { value: typed })}
          />
          <IconButton
            icon="close"
            label={t("settings.customHeaderRemove")}
            onClick={() => onChange(rows.filter((header) => header.row !== row))}
          />
        </div>
      ))}
      <Button quiet small icon="add" onClick={() => onChange([...rows, { row: free, name: "", value: "" }])}>
        {t("settings.customHeaderAdd")}
      </Button>
      <p className={styles.hint}>{t("settings.customHeadersHint")}</p>
    </>
  );
}
