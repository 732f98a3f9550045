import type { BrimelDesktop } from "@tessary/shared-contracts";
import buildDesktopApi from "../../apps/desktop/page-bridge/build-desktop-api";
import { type AppStore, createAppStore } from "../../apps/desktop/renderer/store/app-store";
import { type ApplicationInMemory, startApplicationInMemory } from "./application-in-memory";
import { installLocalStorage } from "./local-storage";

export interface StoreInMemory {
  store: AppStore;
  desktop: BrimelDesktop;
  application: ApplicationInMemory;
}

/**
 * The window's store over the real main process, as a page has it. End it with `application.quit()`. `intercept` lays a
 * test's own members over the desktop API, for instance one that fails or answers late.
 */
export async function startStoreInMemory(
  home: string,
  intercept: (desktop: BrimelDesktop) => Partial<BrimelDesktop> = () => ({}),
): Promise<StoreInMemory> {
  installLocalStorage();
  const application = await startApplicationInMemory(home);
  const { page } = application.platform;
  const real = buildDesktopApi({
    request: (channel, args) => page.request(channel, ...args),
    send: (channel, args) => page.send(channel, ...args),
    on: page.on,
    pathForFile: () => "",
    platform: process.platform,
  });
  const desktop = { ...real, ...intercept(real) };
  return { store: createAppStore(desktop), desktop, application };
}
