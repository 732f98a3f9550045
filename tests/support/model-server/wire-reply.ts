/** One reply in the form of a protocol. */
export interface WireReply {
  /** The body of a reply that is not streamed. */
  json: unknown;
  /** The events of a streamed one: what opens it, its deltas, and what closes it. */
  opening: string[];
  deltas: string[];
  closing: string[];
}
