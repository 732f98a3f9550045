import type { ImageRelayProgress } from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { subscribeImageRelayProgress } from "../../store/attachments/chat-images";
import { useAppStore } from "../../store/use-app-store";

const IMAGE_RELAY_CLEAR_DELAY_MS = 2000;

/** How many pictures of a message have been described for a model that cannot see. None when nothing is described. */
export function useImageRelay(): ImageRelayProgress | undefined {
  const [progress, setProgress] = useState<ImageRelayProgress>();
  useEffect(() => {
    let timer = 0;
    const end = subscribeImageRelayProgress(useAppStore.desktop, ({ current, total }) => {
      if (!Number.isFinite(current) || !Number.isFinite(total) || total <= 0) return;
      clearTimeout(timer);
      setProgress({ current, total });
      if (current >= total) timer = window.setTimeout(() => setProgress(undefined), IMAGE_RELAY_CLEAR_DELAY_MS);
    });
    return () => {
      clearTimeout(timer);
      end();
    };
  }, []);
  return progress;
}
