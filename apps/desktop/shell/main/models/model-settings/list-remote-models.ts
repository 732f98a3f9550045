/*
 * Answers a request for the models a provider offers over HTTP. The request carries either the id
 * of a stored key or an address and a credential as entered; both ways end in the same fields,
 * which must include a base URL and an API key before listModels is called. A refusal on either
 * way is thrown out of the handler.
 */
import { listModels, type ModelListRequest } from "@tessary/model-protocols";
import { customHeaderNameSchema, customHeaderValueSchema, modelProtocolSchema } from "@tessary/shared-contracts";
import { z } from "zod";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { ModelSettings } from "./model-config";

type StoredKeys = Pick<ModelSettings, "readModelConfig" | "prepareCredentials" | "credentialProblem">;

/** What a provider over HTTP offers. The settings page shows the message of a refusal. */
export function registerModelListIpc(channels: DesktopChannels, storedKeys: StoredKeys): void {
  channels.answer("model:list-remote-models", async (request) =>
    listModels(await resolveListModelsRequest(request, storedKeys)),
  );
}

const storedKeySchema = z.object({ keyId: z.string().min(1) });

const enteredKeySchema = z.object({
  protocol: modelProtocolSchema.exclude(["antigravity-cli"]).default("openai-compatible"),
  baseUrl: z.string().default(""),
  apiKey: z.string().default(""),
  customHeaders: z.record(customHeaderNameSchema, customHeaderValueSchema).optional(),
  verifySsl: z.boolean().optional(),
});

/** A stored key is asked at its stored address alone: whatever else came with its id is not looked at. */
export async function resolveListModelsRequest(request: unknown, storedKeys: StoredKeys): Promise<ModelListRequest> {
  // The schema keeps nothing but keyId, so a request of { keyId: "k1", baseUrl: "x" } goes on with
  // "k1" alone. An empty keyId fails min(1), and the request is then parsed as an entered key.
  const stored = storedKeySchema.safeParse(request);
  const key = stored.success ? await readStoredKey(stored.data.keyId, storedKeys) : enteredKeySchema.parse(request);
  const { protocol, baseUrl, apiKey, customHeaders = {}, verifySsl } = key;
  if (!baseUrl || !apiKey) throw new Error("baseUrl and apiKey are required when keyId is not provided");
  return {
    protocol,
    baseUrl,
    apiKey,
    ...(Object.keys(customHeaders).length > 0 && { headers: { ...customHeaders } }),
    insecure: verifySsl === true,
  };
}

async function readStoredKey(keyId: string, storedKeys: StoredKeys) {
  // Must come before the read, which needs the store open to decrypt the credentials.
  await storedKeys.prepareCredentials();
  const key = storedKeys.readModelConfig().keys.find(({ id }) => id === keyId);
  if (!key) throw new Error(`Model key '${keyId}' not found`);
  const { protocol, baseUrl, apiKey } = key;
  if (protocol === "antigravity-cli" || !baseUrl || !apiKey)
    throw new Error(
      `Model key '${keyId}' has no HTTP baseUrl/apiKey (CLI-form keys are discovered via the Antigravity CLI, not list-remote-models)`,
    );
  // A stored credential that cannot be used is still not empty, so the check above lets it pass;
  // without this one it would be sent to the provider.
  const problem = storedKeys.credentialProblem(apiKey);
  if (problem) throw new Error(`密钥“${key.name}”现在用不了：${problem}`);
  return { ...key, protocol, baseUrl, apiKey };
}
