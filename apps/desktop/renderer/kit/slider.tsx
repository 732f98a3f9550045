/*
 * Wraps the Base UI slider for a single number that the caller holds. Value, range and `disabled`
 * pass through `rest` to the root, while the accessible name and the value text go to the thumb,
 * the part that takes focus.
 */
import { Slider as BaseSlider } from "@base-ui/react/slider";
import { classNames } from "./class-names";
import styles from "./slider.module.css";

interface SliderProps {
  value: number;
  min: number;
  max: number;
  step?: number;
  /** With every movement. */
  onValueChange: (value: number) => void;
  /** Once, when the author lets go. */
  onValueCommitted?: (value: number) => void;
  disabled?: boolean;
  /** Outside a `Field`. */
  "aria-label"?: string;
  /** The value as the author reads it, such as "130%". */
  valueText?: string;
  className?: string;
}

export function Slider({
  onValueChange,
  onValueCommitted,
  "aria-label": label,
  valueText,
  className,
  ...rest
}: SliderProps) {
  // The arrow functions hand on the number alone, without Base UI's event details. `valueText` is
  // compared with undefined, so even an empty string replaces the default announcement.
  return (
    <BaseSlider.Root
      {...rest}
      onValueChange={(value) => onValueChange(value)}
      onValueCommitted={(value) => onValueCommitted?.(value)}
      className={classNames(styles.root, className)}
    >
      <BaseSlider.Control className={styles.slider}>
        <BaseSlider.Track className={styles.track}>
          <BaseSlider.Indicator className={styles.filled} />
          <BaseSlider.Thumb
            className={styles.thumb}
            aria-label={label}
            getAriaValueText={valueText === undefined ? undefined : () => valueText}
          />
        </BaseSlider.Track>
      </BaseSlider.Control>
    </BaseSlider.Root>
  );
}
