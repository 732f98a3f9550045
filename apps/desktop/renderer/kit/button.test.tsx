// @vitest-environment jsdom
import { act, useState } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { Button } from "./button";
import { Chip } from "./chip";
import { IconButton } from "./icon-button";

/**
 * Accepting a name takes its button away, so the next name's button becomes the first on the page.
 */
function Proposals({ onAccept }: { onAccept: (name: string) => void }) {
  const [waiting, setWaiting] = useState(["甲", "乙", "丙", "丁"]);
  const accept = (name: string) => {
    onAccept(name);
    setWaiting(waiting.filter((other) => other !== name));
  };
  return waiting.map((name) => <Button key={name} onClick={() => accept(name)} />);
}

it("answers one of a list at a double click, though the next has moved up by then", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const accepted: string[] = [];
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  const hearAround = vi.fn();
  // The body lies outside React's root, so it hears a click only if nothing below has stopped the
  // native event.
  document.body.addEventListener("click", hearAround);
  act(() => root.render(<Proposals onAccept={(name) => accepted.push(name)} />));
  // Looks for the first button anew at each press, as a resting pointer would hit it. `detail` is
  // the place of the click in its series.
  const press = (detail: number) =>
    act(() => page.querySelector("button")?.dispatchEvent(new MouseEvent("click", { bubbles: true, detail })));
  press(1);
  press(2);
  // The second press fell on the button of 乙, which was not the one pressed first.
  expect(accepted).toEqual(["甲"]);
  // Such as the toast around it, which goes at a press.
  expect(hearAround).toHaveBeenCalledTimes(1);
  // Whoever goes on pressing means it.
  press(3);
  press(1);
  // The third press took 乙, and the new single click took 丙.
  expect(accepted).toEqual(["甲", "乙", "丙"]);
  act(() => root.unmount());
});

it("takes one of a list away at a double click, though its place goes to the next", () => {
  const removed: string[] = [];
  const page = document.body.appendChild(document.createElement("div"));
  const hearAround = vi.fn();
  document.body.addEventListener("click", hearAround);
  const root = createRoot(page);
  act(() =>
    root.render(
      <>
        <IconButton icon="close" label="甲" onClick={() => removed.push("甲")} />
        <IconButton icon="add" label="乙" onClick={() => removed.push("乙")} />
        <Chip removeLabel="丙" onRemove={() => removed.push("丙")}>
          丙
        </Chip>
      </>,
    ),
  );
  // Nothing is taken off the page here, so both presses reach the same button.
  for (const button of page.querySelectorAll("button")) {
    for (const detail of [1, 2]) {
      act(() => button.dispatchEvent(new MouseEvent("click", { bubbles: true, detail })));
    }
  }
  // Only the "add" button counts both presses; the "close" button and the chip leave out the
  // second.
  expect(removed).toEqual(["甲", "乙", "乙", "丙"]);
  // The tab around the next × would otherwise come to the front.
  expect(hearAround.mock.calls.filter(([{ target }]) => target.getAttribute("aria-label") === "甲")).toHaveLength(1);
  act(() => root.unmount());
});
