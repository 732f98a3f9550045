import { createAppStore } from "../../../apps/desktop/renderer/store/app-store";

/** Saves a picture as the composer does, in the running window, and answers what the next message would carry. */
async function sendPicture(projectPath: string, side: number) {
  const store = createAppStore(window.brimelDesktop);
  store.setState({ currentProject: { path: projectPath, name: "长夜", type: "novel" } });
  await store.getState().uploadChatImages([new File([await picture(side)], "雨夜.旧.png")]);
  const { pendingAttachments, attachmentUploadStates } = store.getState();
  return { pendingAttachments, chips: Object.values(attachmentUploadStates) };
}

/** Coarse noise, which PNG cannot press together and JPEG can, with a transparent corner. */
async function picture(side: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(side, side);
  const context = canvas.getContext("2d");
  if (!context) throw new Error("No drawing context");
  const image = context.createImageData(side, side);
  for (let at = 0; at < image.data.length; at += 4) {
    for (let channel = 0; channel < 3; channel++) image.data[at + channel] = Math.random() * 30;
    image.data[at + 3] = 255;
  }
  context.putImageData(image, 0, 0);
  context.clearRect(0, 0, 50, 50);
  return canvas.convertToBlob({ type: "image/png" });
}

Object.assign(window, { sendPicture });
