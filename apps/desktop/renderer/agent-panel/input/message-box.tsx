import { type CSSProperties, type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { IconButton } from "../../kit/icon-button";
import { useI18n } from "../../locales/use-i18n";
import { isComposing } from "../../shell/keys";
import type { AppState } from "../../store/app-store";
import { useAppStore } from "../../store/use-app-store";
import { useBoxHeight } from "./box-height";
import { addToDraft, sendDraft, setDraft, useDraft } from "./draft";
import styles from "./message-box.module.css";
import { pastedImages } from "./pasted-images";

/** Where the author types, with the handle above it and the buttons beside it. */
export function MessageBox({ isBusy }: { isBusy: boolean }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isRunning = useAppStore((state) => state.activeSessionRunning);
  const canReveal = useAppStore(hasTextToReveal);
  const isUploading = useAppStore(hasUploadUnderWay);
  const text = useDraft();
  const { box, height, handle } = useBoxHeight(isBusy);
  usePresetText(box);
  useReturningFocus(box, isBusy);

  const canSend = text.trim() !== "" && !isUploading;
  const send = () => {
    if (canSend && !isBusy) void sendDraft(useAppStore.getState().sendAgentMessage);
  };
  const hearKey = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || isComposing(event)) return;
    event.preventDefault();
    send();
  };

  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved */}
      <div
        // biome-ignore lint/a11y/useAriaPropsForRole: the height belongs to the box below
        role="separator"
        aria-orientation="horizontal"
        aria-label={t("agent.inputResize")}
        aria-disabled={isBusy || undefined}
        tabIndex={0}
        className={styles.handle}
        {...handle}
      />
      <div className={styles.row}>
        <textarea
          ref={box}
          rows={1}
          value={text}
          disabled={isBusy}
          placeholder={t("agent.placeholder")}
          aria-label={t("agent.placeholder")}
          style={{ "--chosen-height": `${height}px` } as CSSProperties}
          onChange={(event) => setDraft(event.target.value)}
          onKeyDown={hearKey}
          onPaste={(event) => {
            const images = pastedImages(event.clipboardData.items);
            if (images.length > 0) void useAppStore.getState().uploadChatImages(images);
          }}
        />
        {canReveal && (
          <IconButton
            icon="fast_forward"
            label={t("agent.streamReveal")}
            placement="top"
            onClick={() => useAppStore.getState().requestStreamReveal()}
          />
        )}
        {isRunning ? (
          <IconButton
            icon="stop"
            label={t("agent.stop")}
            placement="top"
            // The second press of a double click was meant for the button to send, which stood here.
            onClick={({ detail: presses }) => presses !== 2 && useAppStore.getState().cancelAgent()}
          />
        ) : (
          <IconButton icon="send" label={t("agent.send")} placement="top" primary disabled={!canSend} onClick={send} />
        )}
      </div>
    </>
  );
}

const hasTextToReveal = ({ agentMessages }: AppState): boolean =>
  agentMessages.some(({ streaming, content, reasoning }) => streaming && (content || reasoning));

const hasUploadUnderWay = ({ attachmentUploadStates }: AppState): boolean =>
  Object.values(attachmentUploadStates).some(({ state }) => state === "uploading" || state === "parsing");

/** Other parts of the window hand a text to the composer, also while it is not on screen. */
function usePresetText(box: RefObject<HTMLTextAreaElement | null>): void {
  const preset = useAppStore((state) => state.draftPreset);
  useEffect(() => {
    if (preset === null) return;
    const text = useAppStore.getState().consumeDraft();
    if (text !== null) addToDraft(text);
    box.current?.focus();
  }, [preset, box]);
}

/**
 * The box loses the focus while a run disables it, and a button that began the run may have gone. It comes to the box
 * afterwards, unless the author has gone elsewhere.
 */
function useReturningFocus(box: RefObject<HTMLTextAreaElement | null>, isBusy: boolean): void {
  const hadFocus = useRef(false);
  // Before the browser takes the focus from the disabled box.
  useLayoutEffect(() => {
    if (isBusy) {
      hadFocus.current = [box.current, document.body].includes(document.activeElement as HTMLElement);
      return;
    }
    if (hadFocus.current && document.activeElement === document.body) box.current?.focus();
    hadFocus.current = false;
  }, [isBusy, box]);
}
