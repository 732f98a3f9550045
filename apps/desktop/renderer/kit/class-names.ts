/** Joins what is there: `classNames(styles.button, small && styles.small, className)`. */
export function classNames(...names: (string | false | undefined)[]): string {
  return names.filter(Boolean).join(" ");
}
