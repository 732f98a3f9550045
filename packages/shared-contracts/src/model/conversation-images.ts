import type { GenerationMessage, GenerationPart, TextGenerationRequest } from "./generation-request";

/** A picture that the author attached. Its file lies in the project, and the conversation keeps only where. */
export interface ImagePointer {
  /** Relative to the project folder. */
  path: string;
  /** SHA-256 of the file in lower-case hexadecimal; empty when it is not known. */
  b64hash: string;
  projectPath?: string;
}

export type ConversationPart = GenerationPart | { type: "image"; image: ImagePointer };

/** A message as the agent keeps it. Each model gets its pictures in the form that it can take. */
export type ConversationMessage = GenerationMessage | { role: "user"; content: ConversationPart[] };

export interface ConversationRequest extends Omit<TextGenerationRequest, "messages"> {
  messages: readonly ConversationMessage[];
}

/** While the pictures of a message are described for a model that cannot see. */
export interface ImageRelayProgress {
  /** The picture's number among all of the conversation, from 1. */
  current: number;
  total: number;
}
