import type { desktopMembers } from "./desktop-members";
import type { MessageMember, PushMember, RequestMember } from "./member-kinds";

export type { Member } from "./member-kinds";

type Members = typeof desktopMembers;

type Offered<Member> =
  Member extends RequestMember<string, infer Shape>
    ? (...args: Parameters<Shape>) => Promise<ReturnType<Shape>>
    : Member extends MessageMember<string, infer Shape>
      ? (...args: Parameters<Shape>) => void
      : Member extends PushMember<string, infer Payload>
        ? (callback: (payload: Payload) => void) => () => void
        : never;

type OfferedMembers = { readonly [Name in keyof Members]: Offered<Members[Name]> };

/** The pages' only road to the main process, published to them as `brimelDesktop`. */
export interface BrimelDesktop extends OfferedMembers {
  /** Ends the subscription that `onWorldChanged` made for this callback. */
  offWorldChanged(callback: Parameters<OfferedMembers["onWorldChanged"]>[0]): void;
  /** The operating system as the runtime names it: "win32", "darwin" or "linux". */
  readonly platform: string;
  /** The web view's language tag at this moment, such as "zh-CN". */
  getLocale(): string;
  /** The absolute path of a dropped or picked file; empty when it has none. */
  pathForFile(file: File): string;
}

type Calls<Kind extends "request" | "message"> = {
  [Name in keyof Members as Members[Name] extends { kind: Kind }
    ? Members[Name]["channel"]
    : never]: Members[Name] extends {
    call?: infer Shape;
  }
    ? NonNullable<Shape>
    : never;
};
type Payloads = {
  [Name in keyof Members as Members[Name] extends PushMember
    ? Members[Name]["channel"]
    : never]: Members[Name] extends PushMember<string, infer Payload> ? Payload : never;
};

export type RequestChannel = keyof Calls<"request">;
export type RequestArguments<Channel extends RequestChannel> = Parameters<Calls<"request">[Channel]>;
export type RequestReply<Channel extends RequestChannel> = ReturnType<Calls<"request">[Channel]>;

export type OneWayChannel = keyof Calls<"message">;
export type OneWayArguments<Channel extends OneWayChannel> = Parameters<Calls<"message">[Channel]>;

export type PushChannel = keyof Payloads;
export type PushPayload<Channel extends PushChannel> = Payloads[Channel];
