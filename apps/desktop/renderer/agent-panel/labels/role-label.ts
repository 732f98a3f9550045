import type { Lookup } from "../../locales/translate";
import { textOr } from "./text-or";

/** A role without a text, such as a skill's name, is shown as it is. */
export const roleLabel = (role: string, t: Lookup): string => textOr(role, `agent.role.${role}`, t);
