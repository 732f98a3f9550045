import { expect, test } from "vitest";
import { errorText } from "./error-text";
import { resolveLocale } from "./resolve-locale";
import { interpolate, translate } from "./translate";

test("looks up own texts only; whatever has none is shown by its key", () => {
  expect(translate("zh-CN", "nav.setting")).toBe("设定");
  expect(translate("fr-FR", "nav.setting")).toBe("Codex");
  const withoutText = ["agent.role", "agent.role.constructor", "agent.title.x", "agent.title.length", "", "toString"];
  expect(withoutText.map((key) => translate("zh-CN", key))).toEqual(withoutText);
});

test("fills placeholders once, whatever the values hold", () => {
  expect(interpolate("{title}: {count} / {max}", { title: "$& {count}", count: 3 })).toBe("$& {count}: 3 / {max}");
  expect(interpolate("{constructor}", {})).toBe("{constructor}");
});

test("a language without texts is answered in English", () => {
  expect(["zh-CN", "en-US", "fr-FR", ""].map(resolveLocale)).toEqual(["zh-CN", "en-US", "en-US", "en-US"]);
});

test("an error of the agent panel may be a key with a detail", () => {
  const t = (key: string) => translate("en-US", key);
  const named = t("agent.sessionCreateFailed");
  expect(errorText("agent.sessionCreateFailed: HTTP 500: busy", t)).toBe(`${named}: HTTP 500: busy`);
  expect(errorText("agent.sessionCreateFailed", t)).toBe(named);
  expect(errorText("disk full: /a", t)).toBe("disk full: /a");
});
