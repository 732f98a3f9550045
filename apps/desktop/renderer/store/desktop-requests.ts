import { errorMessage } from "@tessary/shared-contracts";

/** A member of the desktop API that a page cannot do without. */
export function required<Member>(member: Member | undefined): Member {
  if (!member) throw new Error("desktop bridge unavailable");
  return member;
}

/** For a request whose failure concerns only whoever asked. A member that is missing answers nothing either. */
export async function answerOrNull<Answer>(request: () => Promise<Answer> | undefined): Promise<Answer | null> {
  try {
    return (await request()) ?? null;
  } catch {
    return null;
  }
}

/**
 * Hears a push as long as the window lives, or until the returned function is called. Null when it cannot be heard: the
 * page then reads anew when it is shown.
 */
export function hear<Payload>(
  subscribe: ((callback: (payload: Payload) => void) => () => void) | undefined,
  callback: (payload: Payload) => void,
): (() => void) | null {
  if (!subscribe) return null;
  try {
    return subscribe(callback);
  } catch (error) {
    console.warn("[desktop-requests] a push cannot be heard:", errorMessage(error));
    return null;
  }
}
