import { Icon } from "../../kit/icon";
import { Select } from "../../kit/select";
import { acceptedFamily } from "../../store/user-preferences/fonts";
import styles from "./user-preferences.module.css";

interface FontPickerProps {
  /** A font-family text; empty for the default font. */
  value: string;
  onChange: (value: string) => void;
  options: readonly { value: string; label: string }[];
  defaultLabel: string;
  sampleText: string;
  importLabel: string;
  onImport: () => void;
  "aria-label": string;
}

/** No font can be called so: imported ones are named after their files. */
const IMPORT = "/";

/** Every font is drawn in itself. One that is gone keeps its place in the preferences and shows as the default. */
export function FontPicker({
  value,
  onChange,
  options,
  defaultLabel,
  importLabel,
  onImport,
  ...rest
}: FontPickerProps) {
  const { sampleText, "aria-label": label } = rest;
  const isListed = value === "" || options.some((option) => option.value === value);
  return (
    <Select
      aria-label={label}
      value={isListed ? value : null}
      placeholder={defaultLabel}
      options={[
        { value: "", label: defaultLabel },
        ...options.map((option) => ({
          value: option.value,
          label: <span style={{ fontFamily: acceptedFamily(option.value) }}>{option.label}</span>,
          note: <span style={{ fontFamily: acceptedFamily(option.value) }}>{sampleText}</span>,
        })),
        {
          value: IMPORT,
          label: (
            <span className={styles.import}>
              <Icon name="add" small />
              {importLabel}
            </span>
          ),
        },
      ]}
      onValueChange={(chosen) => (chosen === IMPORT ? onImport() : onChange(chosen))}
      className={styles.font}
      style={value ? { fontFamily: acceptedFamily(value) } : undefined}
    />
  );
}
