import type { AppStore } from "../store/app-store";

/**
 * Some fields take what was typed once they are left, such as a tag or a rule of the world. They are also left when a key
 * turns to another page, or when the window closes.
 */
export function installFieldLeaving({ subscribe, desktop }: Pick<AppStore, "subscribe" | "desktop">): void {
  desktop.onBeforeClose(leaveField);
  subscribe((now, before) => {
    if (now.mainView !== before.mainView || now.activePage !== before.activePage) leaveField();
  });
}

function leaveField(): void {
  const field = document.activeElement;
  if (field instanceof HTMLElement && field.matches("main input, main textarea")) field.blur();
}
