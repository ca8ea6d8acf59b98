/** Takes the bytes of an answer as they come, cut anywhere, also within a character. */
export interface Splitter {
  push: (chunk: Uint8Array) => void;
  end: () => void;
}

export interface ServerSentEvent {
  event: string;
  data: string;
}

/** In characters. No honest value comes near it, and without it one that never ends fills the memory. */
const LONGEST_VALUE = 16 * 1024 * 1024;

/** The lines of newline-delimited JSON, without blank ones. */
export function lineSplitter(onLine: (line: string) => void): Splitter {
  return splitter(/\n/, (line) => {
    const text = line.trim();
    if (text !== "") onLine(text);
  });
}

/** Server-sent events. One that no blank line closed is dropped, and ids are not kept. */
export function sseSplitter(onEvent: (event: ServerSentEvent) => void): Splitter {
  let name = "";
  let data: string | undefined;
  return splitter(/\r\n|\n|\r/, (line) => {
    if (line === "") {
      if (data !== undefined) onEvent({ event: name || "message", data });
      name = "";
      data = undefined;
      return;
    }
    const colon = line.indexOf(":");
    const field = colon < 0 ? line : line.slice(0, colon);
    const value = colon < 0 ? "" : line.slice(colon + 1).replace(/^ /, "");
    if (field === "event") name = value;
    if (field === "data") data = limited(data === undefined ? value : `${data}\n${value}`);
  });
}

function splitter(lineBreak: RegExp, onLine: (line: string) => void): Splitter {
  const decoder = new TextDecoder();
  let begun = "";
  let held = "";
  function cut(text: string) {
    const [end = "", ...lines] = text.split(lineBreak);
    begun = limited(begun + end);
    for (const line of lines) {
      onLine(begun);
      begun = line;
    }
  }
  return {
    push(chunk) {
      const text = held + decoder.decode(chunk, { stream: true });
      // It may be the first half of "\r\n".
      held = text.endsWith("\r") ? "\r" : "";
      cut(text.slice(0, text.length - held.length));
    },
    end() {
      cut(held + decoder.decode());
      if (begun !== "") onLine(begun);
    },
  };
}

function limited(text: string): string {
  if (text.length > LONGEST_VALUE) throw new Error("A value of the stream was too long to read.");
  return text;
}
