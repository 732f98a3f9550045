import { join } from "node:path";
import { startDesktop } from "./application/start-up/start-desktop";

// The build puts this program into a folder beside the pages.
void startDesktop({ buildDir: join(import.meta.dirname, "..") });
