export interface ServerSentEvent {
  event?: string;
  data: string;
}

/** "stop" ends the stream; what was sent after this event is not delivered. */
export type EventHandler = (event: ServerSentEvent) => "stop" | undefined;

/** Cuts the text of an event stream, which arrives in pieces of any size, into its events. */
export class SseFramer {
  private pending = "";
  private dataLines: string[] = [];
  private eventName: string | undefined;

  push(piece: string, onEvent: EventHandler): "stop" | undefined {
    this.pending += piece;
    for (let end = findLineTerminator(this.pending); end; end = findLineTerminator(this.pending)) {
      const line = this.pending.slice(0, end.lineEnd);
      this.pending = this.pending.slice(end.nextLine);
      if (this.takeLine(line, onEvent) === "stop") return "stop";
    }
    return undefined;
  }

  private takeLine(line: string, onEvent: EventHandler): "stop" | undefined {
    if (line === "") return this.endBlock(onEvent);
    const colon = line.indexOf(":");
    const field = colon === -1 ? line : line.slice(0, colon);
    const value = colon === -1 ? "" : line.slice(colon + 1).replace(/^ /, "");
    if (field === "data") this.dataLines.push(value);
    else if (field === "event") this.eventName = value;
    return undefined;
  }

  private endBlock(onEvent: EventHandler): "stop" | undefined {
    const { dataLines, eventName } = this;
    this.dataLines = [];
    this.eventName = undefined;
    return dataLines.length > 0 ? onEvent({ event: eventName, data: dataLines.join("\n") }) : undefined;
  }
}

/**
 * Where the first complete line ends and the next begins. A carriage return at the very end closes no line yet: the
 * line feed that belongs to it may come with the next piece.
 */
export function findLineTerminator(text: string): { lineEnd: number; nextLine: number } | undefined {
  const terminator = /\r\n|\n|\r(?!$)/.exec(text);
  return terminator ? { lineEnd: terminator.index, nextLine: terminator.index + terminator[0].length } : undefined;
}
