/*
 * Times the lookup of interface texts, first a missing key and then every key of the Chinese
 * messages.
 */
import { getMessages } from "../apps/desktop/renderer/locales/message-modules";
import { translate } from "../apps/desktop/renderer/locales/translate";
import { measure } from "./measure";

// Once, since both languages stay in memory.
await measure("first text in a language that falls back to English", () => void translate("zh-CN", "no.text"), {
  limitMs: 100,
  rounds: 1,
});

const groups = Object.entries(getMessages("zh-CN") ?? {});
/**
 * Joins group and name with a dot, the form in which `translate` takes a key.
 */
const keys = groups.flatMap(([group, texts]) => Object.keys(texts).map((name) => `${group}.${name}`));
const lookUpAll = () => {
  for (const key of keys) translate("zh-CN", key, { count: 3 });
};
await measure(`${keys.length} texts of a page`, lookUpAll, { limitMs: 10 });
