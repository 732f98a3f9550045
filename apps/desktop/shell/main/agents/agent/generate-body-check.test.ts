/*
 * Checks that a request with an unresolved picture passes validation, and that a damaged message
 * is reported with its position.
 */
import type { AgentGeneratePayload, AgentPayloadMessage } from "@tessary/desktop-agent";
import { expect, it } from "vitest";
import { assertAgentGenerateBodyValid } from "./generate-body-check";

const body = (...messages: AgentPayloadMessage[]): AgentGeneratePayload => ({
  ref: { keyId: "default", modelId: "default" },
  request: { model: "default", messages },
});

it("lets pictures through that are still pointers, and says where a message is broken", () => {
  const image = { path: "inbox/地图.png", b64hash: "" };
  const picture = { role: "user", content: [{ type: "image", image }] } as const;
  // Copies the content into a new array, because `as const` made it readonly.
  const withPicture = body({ ...picture, content: [...picture.content] });
  expect(() => assertAgentGenerateBodyValid(withPicture)).not.toThrow();

  // As a damaged line of a stored conversation would bring it.
  const damaged = { role: "assistant" } as unknown as AgentPayloadMessage;
  // The damaged message comes second, after the valid picture, so the error has to name index 1
  // and the missing `content`.
  expect(() => assertAgentGenerateBodyValid(body(...withPicture.request.messages, damaged))).toThrow(
    /^agent generate body failed schema validation: request\.messages\.1\.content: /,
  );
});
