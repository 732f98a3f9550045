import { join } from "node:path";
import { createMemoryPlatform, type MemoryPlatform, type MemoryPlatformOptions } from "@tessary/desktop-host";
import type { RequestArguments, RequestChannel, RequestReply } from "@tessary/shared-contracts";
import {
  type StartOptions,
  startApplication,
} from "../../apps/desktop/shell/main/application/start-up/start-application";
import { createRecordedLog } from "./recorded-log";

export interface ApplicationInMemory {
  platform: MemoryPlatform;
  /** What a page asks of the main process. */
  ask<Channel extends RequestChannel>(
    channel: Channel,
    ...args: RequestArguments<Channel>
  ): Promise<RequestReply<Channel>>;
  /** What the log file would hold. */
  entries: Record<string, unknown>[];
  quit(): void;
}

/** The main process with real files and a real database, started in the test's own process and without a window. */
export async function startApplicationInMemory(
  home: string,
  {
    textThreadProgram = "",
    ...options
  }: Omit<MemoryPlatformOptions, "facts"> & Partial<Pick<StartOptions, "textThreadProgram">> = {},
): Promise<ApplicationInMemory> {
  const facts = { userDataDir: home, documentsDir: join(home, "Documents") };
  const platform = createMemoryPlatform({ ...options, facts });
  const { log, entries } = createRecordedLog();
  const formerListeners = errorListeners();
  await startApplication({
    platform,
    openLog: async () => log,
    home,
    smokeMode: false,
    textThreadProgram,
    updateRepository: "",
    pages: { kind: "bundle", dir: home, policy: "" },
    bridge: "",
  });
  return {
    platform,
    ask: (channel, ...args) => platform.page.request(channel, ...args) as Promise<RequestReply<typeof channel>>,
    entries,
    quit() {
      platform.app.quit();
      platform.page.send("app:close-confirmed");
      // An application ends with its process, but the test's process goes on.
      for (const [event, listener] of errorListeners()) {
        if (!formerListeners.some(([, former]) => former === listener)) process.off(event, listener);
      }
    },
  };
}

function errorListeners() {
  return ["uncaughtException", "unhandledRejection"].flatMap((event) =>
    process.rawListeners(event as "exit").map((listener) => [event, listener as () => void] as const),
  );
}
