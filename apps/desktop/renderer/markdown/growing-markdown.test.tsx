// @vitest-environment jsdom
import fc from "fast-check";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { GrowingMarkdown } from "./growing-markdown";
import { renderMarkdown } from "./render-markdown";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: {} }));

// One root serves all runs, so the component keeps what it has settled from one text to the next.
it("shows a text that came in pieces like one that came whole", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const page = document.createElement("div");
  const root = createRoot(page);
  const show = (text: string) => act(() => root.render(<GrowingMarkdown text={text} />));
  const whole = document.createElement("div");
  // Settled blocks and the rest are rendered apart, so line feeds before a tag or at the end may
  // differ and are left out.
  const markup = (element: Element | null) => element?.innerHTML.replace(/\n+(?=<|$)/g, "");

  const blocks = [
    "灯亮了。",
    "他走了\n又回来。",
    "## 渡口",
    "- 灯\n- 油\n\n  一壶",
    "3. 灯",
    "> 信\n\n> 又一封",
    "---",
    "```js\n\n灯\n```",
    "| 灯 | 油 |\n|--|--|\n| 1 | 2 |",
    "他走了\n===",
    "<b>灯</b>",
    "~~~",
  ];
  const text = fc.array(fc.constantFrom(...blocks), { minLength: 1, maxLength: 8 }).map((parts) => parts.join("\n\n"));
  fc.assert(
    fc.property(text, fc.array(fc.nat(12), { maxLength: 40 }), (text, steps) => {
      // An empty text clears what the former run left behind.
      show("");
      let end = 0;
      // A step of 0 shows the same text again, and `slice` stops at the end if the steps run past
      // it.
      for (const step of steps) {
        end += step;
        show(text.slice(0, end));
      }
      // The steps may stop short, so the whole text is shown last.
      show(text);
      whole.innerHTML = renderMarkdown(text);
      expect(markup(page.firstElementChild)).toBe(markup(whole));
    }),
    { numRuns: 40 },
  );
});
