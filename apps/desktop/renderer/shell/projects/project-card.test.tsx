// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import type { ProjectRecord } from "../../store/project/project-record";
import { ProjectCard } from "./project-card";

it("opens one project at a double click, though another has its place by the second press", () => {
  // React expects this flag wherever `act` is used and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const opened: string[] = [];
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  const projects = ["长夜", "晴日"].map((name): ProjectRecord => ({ name, path: `/${name}`, type: "novel" }));
  const cards = projects.map((project) => (
    <ProjectCard
      key={project.path}
      project={project}
      typeLabel=""
      onOpen={({ name }) => opened.push(name)}
      onMenuRequest={() => undefined}
    />
  ));
  act(() => root.render(cards));
  const [first, second] = page.querySelectorAll("button");
  // `detail` is the click count that a browser reports: 1 for the first press, 2 for the second of
  // a double click.
  const press = (card: Element | undefined, detail: number) =>
    act(() => void card?.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, detail })));
  press(first, 1);
  // Lands on the other card, yet the listener which the first press left on the window stops it in
  // the capture phase, before React hears of it.
  press(second, 2);
  expect(opened).toEqual(["长夜"]);
  // That listener is used up by then, so a fresh single click opens the second project.
  press(second, 1);
  expect(opened).toEqual(["长夜", "晴日"]);
  act(() => root.unmount());
});
