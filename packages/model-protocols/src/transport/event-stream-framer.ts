export interface ServerSentEvent {
  event?: string;
  data: string;
}

/** "stop" ends the stream; what was sent after this event is not delivered. */
export type EventHandler = (event: ServerSentEvent) => "stop" | undefined;

/** Cuts the text of an event stream, which arrives in pieces of any size, into its events. */
export class SseFramer {
  /** The line that has not ended yet. It can be long, so nothing of it is looked at again before its end. */
  private openLine = "";
  /** A carriage return at the end of the last piece. */
  private openReturn = "";
  private dataLines: string[] = [];
  private eventName: string | undefined;

  push(piece: string, onEvent: EventHandler): "stop" | undefined {
    const text = this.openReturn + piece;
    let lineStart = 0;
    for (let end = findLineTerminator(text); end; end = findLineTerminator(text, lineStart)) {
      const line = this.openLine + text.slice(lineStart, end.lineEnd);
      this.openLine = "";
      lineStart = end.nextLine;
      if (this.takeLine(line, onEvent) === "stop") return "stop";
    }
    this.openReturn = text.endsWith("\r") ? "\r" : "";
    this.openLine += text.slice(lineStart, text.length - this.openReturn.length);
    return undefined;
  }

  /** Some servers leave out the empty line behind their last event. */
  end(onEvent: EventHandler): void {
    const line = this.openLine;
    this.openLine = "";
    if (line !== "") this.takeLine(line, onEvent);
    this.endBlock(onEvent);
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
 * Where the first complete line behind `from` ends and the next begins. A carriage return at the very end closes no line
 * yet: the line feed that belongs to it may come with the next piece.
 */
export function findLineTerminator(text: string, from = 0): { lineEnd: number; nextLine: number } | undefined {
  const terminator = /\r\n|\n|\r(?!$)/g;
  terminator.lastIndex = from;
  const found = terminator.exec(text);
  return found ? { lineEnd: found.index, nextLine: terminator.lastIndex } : undefined;
}
