/**
 * The browser itself tells nobody that its window was moved or sized. Runs inside the page and uses nothing from outside
 * but its parameter.
 */
export function reportFrame(onChanged: () => void): void {
  addEventListener("resize", onChanged);
  // Fields inside the page have such events too, but they do not rise to the window.
  addEventListener("focus", onChanged);
  addEventListener("blur", onChanged);
}
