// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { answeredLater } from "../../../../../tests/support/answered-later";
import { useAppStore } from "../../store/use-app-store";
import { getDraft, setDraft } from "./draft";
import { MessageBox } from "./message-box";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: {} }));

let root: Root;
/**
 * Shared by all tests, so its calls and answers have to be reset before each one.
 */
const sendAgentMessage = vi.fn<(text: string) => Promise<boolean>>();

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // By default a message goes through. With any answer but true, sendDraft would put the text back
  // and the draft would not stay empty.
  sendAgentMessage.mockReset().mockResolvedValue(true);
  useAppStore.setState({ sendAgentMessage, attachmentUploadStates: {} });
  // The draft lives outside the component and survives the unmount, so the text of one test would
  // show up in the next.
  setDraft("");
  root = createRoot(document.body.appendChild(document.createElement("div")));
  act(() => root.render(<MessageBox isBusy={false} />));
});
afterEach(() => act(() => root.unmount()));

const box = () => document.querySelector("textarea") as HTMLTextAreaElement;
const draft = getDraft;
/**
 * Writes to the store directly, past the box's onChange. The act makes the box render with the new
 * text, from which its send handler takes whether there is anything to send.
 */
const type = (text: string) => act(() => setDraft(text));
/** Answers whether the key was left to the text area. */
const press = async (key: string, more: KeyboardEventInit = {}) => {
  // It must bubble, because React listens at the root, and be cancelable, or preventDefault would
  // leave no trace in defaultPrevented.
  const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...more });
  // The async act also lets the promises of a send settle before the test looks at the draft.
  await act(async () => box().dispatchEvent(event));
  return !event.defaultPrevented;
};

it("sends on Enter, and never while an input method confirms its word with it", async () => {
  type("  灯油不对。\n");
  // hearKey returns before preventDefault here, so the key still does its usual work in the text
  // area.
  expect(await press("Enter", { isComposing: true })).toBe(true);
  expect(await press("Enter", { shiftKey: true })).toBe(true);
  expect(sendAgentMessage).not.toHaveBeenCalled();
  expect(await press("Enter")).toBe(false);
  // The message goes out trimmed, although the draft held spaces and a line break around it.
  expect(sendAgentMessage.mock.calls).toEqual([["灯油不对。"]]);
  expect(draft()).toBe("");
});

it("sends at a double click, and does not stop the answer with its second press", async () => {
  const cancelAgent = vi.fn();
  useAppStore.setState({ cancelAgent });
  // The run starts during the send, so the stop button takes the place of the send button between
  // the two presses.
  sendAgentMessage.mockImplementation(async () => {
    useAppStore.setState({ activeSessionRunning: true });
    return true;
  });
  type("灯油不对。");
  const click = (detail: number) =>
    act(async () => {
      // Looked up anew at each click: the last button is the one to send at first, and the one to
      // stop once the run is on.
      const [button] = [...document.querySelectorAll("button")].slice(-1);
      button?.dispatchEvent(new MouseEvent("click", { bubbles: true, detail }));
    });
  await click(1);
  // The browser counts the presses of a double click in `detail`; the stop button ignores exactly
  // 2.
  await click(2);
  expect([sendAgentMessage.mock.calls.length, cancelAgent.mock.calls.length]).toEqual([1, 0]);
  // A separate click counts from 1 again and does stop the run.
  await click(1);
  expect(cancelAgent).toHaveBeenCalledOnce();
  // beforeEach does not reset this flag, and the next tests need the send button's state without a
  // run.
  useAppStore.setState({ activeSessionRunning: false });
});

it("sends nothing without words or while a document is still read, and breaks no line either", async () => {
  type(" \n ");
  // Enter is prevented before the text is checked, so a draft of blanks gets no further line.
  expect(await press("Enter")).toBe(false);
  type("看看这份");
  act(() => useAppStore.setState({ attachmentUploadStates: { u: { state: "parsing", label: "年表.docx" } } }));
  await press("Enter");
  expect(sendAgentMessage).not.toHaveBeenCalled();
  // Only "uploading" and "parsing" hold a message back; a failed upload does not.
  act(() => useAppStore.setState({ attachmentUploadStates: { u: { state: "error", label: "年表.docx" } } }));
  await press("Enter");
  expect(sendAgentMessage).toHaveBeenCalledOnce();
});

it("gives a message that did not go back, in front of what was typed since", async () => {
  const { request, asked } = answeredLater<[string], boolean>();
  sendAgentMessage.mockImplementation(request);
  type("第一句");
  await press("Enter");
  expect(draft()).toBe("");
  type("第二句");
  // The refusal arrives after the second text was typed, so both are joined with a line break, the
  // unsent one first.
  await act(async () => asked[0]?.answer(false));
  expect(draft()).toBe("第一句\n第二句");
});

it("takes a text that another part of the window hands over, and the focus", () => {
  type("先看第三章");
  act(() => useAppStore.getState().presetDraft("补充说明："));
  expect(draft()).toBe("先看第三章\n补充说明：");
  expect(document.activeElement).toBe(box());
  expect(useAppStore.getState().draftPreset).toBeNull();
});

it("uploads each pasted picture once", () => {
  const uploadChatImages = vi.fn();
  useAppStore.setState({ uploadChatImages });
  // Two distinct File objects that agree in name, type and size, which is all that pastedImages
  // compares. The second is dropped, and one call with one file remains.
  const picture = () => new File(["灯"], "image.png", { type: "image/png" });
  const items = [picture(), picture()].map((file) => ({ kind: "file", type: file.type, getAsFile: () => file }));
  const paste = Object.assign(new Event("paste", { bubbles: true, cancelable: true }), { clipboardData: { items } });
  act(() => box().dispatchEvent(paste));
  // The paste is left to the browser, so text that comes along with a picture still reaches the
  // box.
  expect(paste.defaultPrevented).toBe(false);
  expect(uploadChatImages.mock.calls.map(([files]) => files.length)).toEqual([1]);
});

it("keeps what is typed with its project", () => {
  const open = (path: string) =>
    act(() => useAppStore.setState({ currentProject: { path, name: path, type: "novel" } }));
  open("/长夜");
  type("雾从哪里来？");
  open("/晴日");
  expect(box().value).toBe("");
  open("/长夜");
  expect(box().value).toBe("雾从哪里来？");
  // Back to no project, under whose key the other tests keep their draft.
  act(() => useAppStore.setState({ currentProject: null }));
});

it("keeps an unsent message beyond the window", async () => {
  type("灯在江底。");
  // The next import evaluates draft.ts again with a new store, so the text can only come from what
  // setDraft has written to storage.
  vi.resetModules();
  const nextWindow = await import("./draft");
  expect(nextWindow.getDraft()).toBe("灯在江底。");
});
