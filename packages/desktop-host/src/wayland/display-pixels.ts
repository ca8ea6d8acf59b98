import { connect, type Socket } from "node:net";
import path from "node:path";

/** Objects of the Wayland protocol, by the numbers that we give them. */
const DISPLAY = 1;
const REGISTRY = 2;
/** Answered when all is told that was asked for before. Its number is free again then. */
const ALL_TOLD = 3;
const FIRST_OUTPUT = 4;

/** Requests to the display. */
const SYNC = 0;
const GET_REGISTRY = 1;
/** A request to the registry, and its event for each thing that can be bound. */
const BIND = 0;
const GLOBAL = 0;
/** An output's event for each of its resolutions, and the flag of the one in use. */
const MODE = 1;
const IS_CURRENT = 1;

const HEADER_BYTES = 8;
const LONGEST_ANSWER_MS = 500;

/** How many pixels all displays of a Wayland desktop have together; 0 when there is none. */
export async function displayPixels(env: NodeJS.ProcessEnv): Promise<number> {
  if (!env.WAYLAND_DISPLAY) return 0;
  const socket = connect(path.resolve(env.XDG_RUNTIME_DIR ?? "/", env.WAYLAND_DISPLAY));
  socket.setTimeout(LONGEST_ANSWER_MS, () => socket.destroy());
  socket.write(request(DISPLAY, GET_REGISTRY, number(REGISTRY)));
  socket.write(request(DISPLAY, SYNC, number(ALL_TOLD)));
  let outputs = 0;
  let areNamed = false;
  let pixels = 0;
  for await (const { object, event, body } of messages(socket)) {
    if (object === REGISTRY && event === GLOBAL && body.includes("wl_output\0")) {
      // The event names it as the request does, but for its version, and our number for it.
      const named = body.subarray(0, -4);
      socket.write(request(REGISTRY, BIND, named, number(1), number(FIRST_OUTPUT + outputs)));
      outputs += 1;
    } else if (object === ALL_TOLD) {
      if (areNamed) break;
      areNamed = true;
      socket.write(request(DISPLAY, SYNC, number(ALL_TOLD)));
    } else if (object >= FIRST_OUTPUT && event === MODE && body.readUInt32LE(0) & IS_CURRENT) {
      pixels += body.readInt32LE(4) * body.readInt32LE(8);
    }
  }
  return pixels;
}

function request(object: number, code: number, ...values: Buffer[]): Buffer {
  const body = Buffer.concat(values);
  const sizeAndCode = ((HEADER_BYTES + body.length) << 16) | code;
  return Buffer.concat([number(object), number(sizeAndCode), body]);
}

function number(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}

async function* messages(socket: Socket) {
  let rest = Buffer.alloc(0);
  for await (const chunk of socket) {
    rest = Buffer.concat([rest, chunk]);
    while (rest.length >= HEADER_BYTES && rest.length >= rest.readUInt16LE(6)) {
      const size = rest.readUInt16LE(6);
      const body = rest.subarray(HEADER_BYTES, size);
      yield { object: rest.readUInt32LE(0), event: rest.readUInt16LE(4), body };
      rest = rest.subarray(size);
    }
  }
}
