/** What a member takes and what the main process answers, written as a function type so that arguments keep their names. */
// biome-ignore lint/suspicious/noExplicitAny: only `any` accepts every list of arguments
export type Call = (...args: any[]) => unknown;

/** Sends its arguments and waits for the main process's reply. `call` exists for the types alone. */
export interface RequestMember<Channel extends string = string, Shape extends Call = Call> {
  readonly kind: "request";
  readonly channel: Channel;
  readonly call?: Shape;
}

/** Sends its arguments and never learns what became of them. */
export interface MessageMember<Channel extends string = string, Shape extends Call = Call> {
  readonly kind: "message";
  readonly channel: Channel;
  readonly call?: Shape;
}

/** Hears what the main process sends to all pages. */
export interface PushMember<Channel extends string = string, Payload = unknown> {
  readonly kind: "push";
  readonly channel: Channel;
  readonly payload?: Payload;
}

export type Member = RequestMember | MessageMember | PushMember;

export const request = <const Channel extends string>(channel: Channel) => ({
  as: <Shape extends Call>(): RequestMember<Channel, Shape> => ({ kind: "request", channel }),
});

export const message = <const Channel extends string>(channel: Channel) => ({
  as: <Shape extends Call>(): MessageMember<Channel, Shape> => ({ kind: "message", channel }),
});

export const push = <const Channel extends string>(channel: Channel) => ({
  as: <Payload>(): PushMember<Channel, Payload> => ({ kind: "push", channel }),
});
