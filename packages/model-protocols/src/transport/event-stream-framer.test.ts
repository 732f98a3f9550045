import fc from "fast-check";
import { expect, test } from "vitest";
import { type ServerSentEvent, SseFramer } from "./event-stream-framer";

const stream = [
  ": a comment",
  "event: message_start",
  "id: 7",
  'data: {"text":"从前"}',
  "data:  second line",
  "",
  "event: forgotten",
  "",
  "data",
  "",
  "data: never closed",
];

function eventsOf(pieces: readonly string[], stopAt?: string): ServerSentEvent[] {
  const events: ServerSentEvent[] = [];
  const framer = new SseFramer();
  for (const piece of pieces) {
    const answer = framer.push(piece, (event) => {
      events.push(event);
      return event.data === stopAt ? "stop" : undefined;
    });
    if (answer === "stop") break;
  }
  return events;
}

test("the events are the same wherever the network cuts the stream, and whatever ends its lines", () => {
  const expected = [{ event: "message_start", data: '{"text":"从前"}\n second line' }, { data: "" }];
  fc.assert(
    fc.property(fc.constantFrom("\n", "\r", "\r\n"), fc.array(fc.nat(120)), (lineEnd, cuts) => {
      const text = stream.join(lineEnd);
      const bounds = [0, ...cuts.sort((a, b) => a - b), text.length];
      const pieces = bounds.map((bound, index) => text.slice(bounds[index - 1] ?? 0, bound));
      expect(eventsOf(pieces)).toEqual(expected);
    }),
  );
});

test("nothing is delivered behind a stop", () => {
  expect(eventsOf(["data: 1\n\ndata: 2\n\ndata: 3\n\n"], "2")).toHaveLength(2);
});
