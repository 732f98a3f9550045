const STATES = /(?<!\[data-show="[^"]*"\], ):(hover|active|focus-within|focus-visible|focus)(?![-\w])/g;

/**
 * Lets an element with `data-show="hover"`, "active" or "focus" look as if it were so: every rule about these states
 * answers to the attribute too. The page's styles are read again whenever the development server changes them.
 */
export function showStatesAtRest(): void {
  const renew = () => {
    for (const style of document.querySelectorAll("style")) {
      const rules = style.textContent.replace(STATES, (state, name: string) => {
        return `:is([data-show="${name.replace(/-.*/, "")}"], ${state})`;
      });
      if (rules !== style.textContent) style.textContent = rules;
    }
  };
  renew();
  new MutationObserver(renew).observe(document.head, { childList: true, characterData: true, subtree: true });
}
