/** Takes the bytes of an answer as they come, cut anywhere, also within a character. */
export interface Splitter {
  push: (chunk: Uint8Array) => void;
  end: () => void;
}

export interface ServerSentEvent {
  event: string;
  data: string;
}

/** The lines of newline-delimited JSON, without blank ones. */
export function lineSplitter(onLine: (line: string) => void): Splitter {
  return splitter({ amid: /\n/, atEnd: /\n/ }, (line) => {
    const text = line.trim();
    if (text !== "") onLine(text);
  });
}

/** Server-sent events. One that no blank line closed is dropped, and ids are not kept. */
export function sseSplitter(onEvent: (event: ServerSentEvent) => void): Splitter {
  let name = "";
  let data: string[] = [];
  // A "\r" that ends what is there may be the first half of "\r\n".
  const lineBreaks = { amid: /\r\n|\n|\r(?!$)/, atEnd: /\r\n|\n|\r/ };
  return splitter(lineBreaks, (line) => {
    if (line === "") {
      if (data.length > 0) onEvent({ event: name || "message", data: data.join("\n") });
      name = "";
      data = [];
      return;
    }
    const colon = line.indexOf(":");
    const field = colon < 0 ? line : line.slice(0, colon);
    const value = colon < 0 ? "" : line.slice(colon + 1).replace(/^ /, "");
    if (field === "event") name = value;
    if (field === "data") data.push(value);
  });
}

function splitter(
  lineBreaks: { amid: RegExp; atEnd: RegExp },
  onLine: (line: string) => void,
): Splitter {
  const decoder = new TextDecoder();
  let rest = "";
  function cut(text: string, lineBreak: RegExp) {
    const lines = (rest + text).split(lineBreak);
    rest = lines.pop() ?? "";
    for (const line of lines) onLine(line);
  }
  return {
    push: (chunk) => cut(decoder.decode(chunk, { stream: true }), lineBreaks.amid),
    end: () => {
      cut(decoder.decode(), lineBreaks.atEnd);
      if (rest !== "") onLine(rest);
    },
  };
}
