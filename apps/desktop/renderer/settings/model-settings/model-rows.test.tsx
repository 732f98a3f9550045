// @vitest-environment jsdom
import { act, useState } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { emptyModelDefaults, emptyModelPricing, type ModelEntryDraft } from "./key-draft";
import { ModelRows } from "./model-rows";

// Tells React that updates here run inside act; without it React warns about the environment.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);

const model = (id: string, enabled: boolean): ModelEntryDraft => ({
  id,
  alias: id,
  capability: "text",
  enabled,
  extraBody: "",
  defaults: emptyModelDefaults,
  pricing: emptyModelPricing,
});

/**
 * Stands in for the parent that owns the list. Eleven models are one more than the rows show at
 * first, and only the last, m10, is on.
 */
function Rows() {
  const [models, setModels] = useState(Array.from({ length: 11 }, (_, at) => model(`m${at}`, at === 10)));
  return (
    <ModelRows
      profileId="key_001"
      models={models}
      isCli={false}
      onUpdate={(index, fields) =>
        setModels((all) => all.map((each, at) => (at === index ? { ...each, ...fields } : each)))
      }
      onRemove={(index) => setModels((all) => all.toSpliced(index, 1))}
      t={(key) => key}
    />
  );
}

test("models that are on come first, and none jumps away under the pointer that ticks it", async () => {
  const element = document.body.appendChild(document.createElement("div"));
  await act(async () => createRoot(element).render(<Rows />));
  const press = (name: string) =>
    act(async () => {
      // Looked up anew for each press, since a press can change the rows. The first match wins, so
      // a label that every row has, such as the one for removal, means the top row.
      const controls = [...element.querySelectorAll<HTMLElement>("button, [role=checkbox]")];
      controls.find((each) => (each.getAttribute("aria-label") ?? each.textContent) === name)?.click();
    });
  const shown = () =>
    [...element.querySelectorAll("[role=checkbox]")].map((box) => box.getAttribute("aria-label")).join(" ");

  expect(shown()).toBe("m10 m0 m1 m2 m3 m4 m5 m6 m7 m8");
  // This turns m10 off and m3 on. The ids are still the same, so the order must hold.
  await press("m10");
  await press("m3");
  expect(shown()).toBe("m10 m0 m1 m2 m3 m4 m5 m6 m7 m8");
  await press("settings.modelListExpand");
  expect(shown()).toBe("m10 m0 m1 m2 m3 m4 m5 m6 m7 m8 m9");
  await press("settings.removeModel");
  // Removing m10 from the top changes the ids, so the order is made anew and m3, now the only one
  // on, leads.
  expect(shown()).toBe("m3 m0 m1 m2 m4 m5 m6 m7 m8 m9");
  // Ten models are not above the threshold, so neither button is left. The text is the common
  // beginning of both labels.
  expect(element.textContent).not.toContain("settings.modelList");
});
