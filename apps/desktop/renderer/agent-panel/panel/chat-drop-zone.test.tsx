// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { ChatDropZone } from "./chat-drop-zone";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: {} }));

// Tells React that this environment supports act; without the flag it warns about it.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);

it("takes documents and pictures, names what it cannot take, and lets every other drag pass", () => {
  const [uploadChatImages, uploadInboxFiles] = [vi.fn(), vi.fn()];
  // Puts mocks in place of the two uploads, so a drop ends here. The locale decides which
  // separator and brackets the message uses.
  useAppStore.setState({ uploadChatImages, uploadInboxFiles, resolvedLocale: "zh-CN" });
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  act(() => root.render(<ChatDropZone>对话</ChatDropZone>));
  const zone = document.querySelector("div > div") as HTMLElement;
  const drag = (type: string, names: string[], kind = "file") => {
    const files = names.map((name) => new File([""], name));
    // A plain event, given the parts of dataTransfer that the handlers read. It must bubble to
    // reach React's listener at the root, and be cancelable, or defaultPrevented would stay false.
    const event = new Event(type, { bubbles: true, cancelable: true });
    Object.assign(event, { dataTransfer: { files, items: names.map(() => ({ kind })) } });
    act(() => zone.dispatchEvent(event));
    return event.defaultPrevented;
  };

  // Dragged text is not a file, so the zone neither claims the drag nor marks itself.
  expect(drag("dragover", ["scene"], "string")).toBe(false);
  expect(zone.dataset.dragging).toBeUndefined();
  expect(drag("dragover", ["a.md"])).toBe(true);
  expect(zone.dataset.dragging).toBe("true");

  // One name more than the message lists, so the bracket has to follow the fifth.
  const unknown = ["1.zip", "2.zip", "3.zip", "4.zip", "5.zip", "6.zip"];
  drag("drop", ["设定.MD", ...unknown, "灯.JPEG", "年表.pdf"]);
  expect(zone.dataset.dragging).toBeUndefined();
  // Each call holds an argument list with one array of files in it; flattening two levels leaves
  // the files.
  const namesOf = (upload: typeof uploadChatImages) => upload.mock.calls.flat(2).map(({ name }) => name);
  expect(namesOf(uploadChatImages)).toEqual(["灯.JPEG"]);
  expect(namesOf(uploadInboxFiles)).toEqual(["设定.MD", "年表.pdf"]);
  expect(useToastStore.getState().toasts[0]?.message).toContain("1.zip、2.zip、3.zip、4.zip、5.zip（");
  act(() => root.unmount());
});
